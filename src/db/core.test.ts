/*
 * Opens databases on real files, with their keys in the secure store, and checks what is left on
 * disk and which errors are reported. Most tests take a slot of their own through `freshSlot`,
 * change the file, the key or the timing behind the module's back, and then call `restartDb` to
 * have everything read anew. Faults set with `setFault` stay until they are set to null, so a test
 * that sets one also has to clear it.
 */
import { createDecipheriv, createHmac, pbkdf2Sync } from "node:crypto";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { expect, test, vi } from "vitest";
import { setFault } from "@/platform/faults";
import { files } from "@/platform/files";
import { secureStore } from "@/platform/secureStore";
import { openDatabase } from "@/platform/sqlite";
import type { SqliteConnection } from "@/platform/sqlite/types";
import { pause } from "@/platform/time/pause";
import { toB64 } from "@/utils/encoding";
import { ss } from "@/utils/secureStore";
import {
  DbKeyMismatchError,
  getDbFatalError,
  getDbKey,
  restartDb,
  setActiveDbSlot,
  waitForDbReady,
  warmUpDb,
  withDb,
} from "./core";
import { deleteIdentitySlot } from "./wipe";

/**
 * `node:fs` wants a plain path where the platform's directory is a file URL, so the scheme is cut
 * off.
 */
const pathOf = (name: string) => `${files.documentDirectory}SQLite/${name}`.slice("file://".length);
/**
 * A plaintext SQLite file starts with these 15 characters, while SQLCipher puts a random salt
 * there.
 */
const header = (name: string) => readFileSync(pathOf(name)).subarray(0, 15).toString("latin1");
const messageIds = () =>
  withDb(async (db) => (await db.all("SELECT id FROM messages ORDER BY id")).map(({ id }) => id));

/** SQLCipher 4, by hand: AES-256-CBC, each page followed by its vector and an HMAC-SHA512. */
function openFirstPage(file: Buffer, key: Uint8Array): Buffer {
  // 16 bytes of salt, 4000 sealed, 16 of vector and 64 of HMAC make up the page of 4096. Only the
  // first page has a salt.
  const [salt, sealed, iv, mac] = [
    file.subarray(0, 16),
    file.subarray(16, 4016),
    file.subarray(4016, 4032),
    file.subarray(4032, 4096),
  ];
  // SQLCipher derives the HMAC key from the encryption key, with each byte of the salt XORed with
  // 0x3a and just 2 rounds.
  const macKey = pbkdf2Sync(
    key,
    salt.map((byte) => byte ^ 0x3a),
    2,
    32,
    "sha512",
  );
  // The page's number, little-endian, is part of what the HMAC covers.
  const pageNumber = Uint8Array.of(1, 0, 0, 0);
  expect(
    createHmac("sha512", macKey).update(sealed).update(iv).update(pageNumber).digest(),
  ).toEqual(mac);
  // The 4000 bytes are exactly 250 blocks without padding; with automatic padding `final` would
  // throw.
  const cipher = createDecipheriv("aes-256-cbc", key, iv).setAutoPadding(false);
  return Buffer.concat([cipher.update(sealed), cipher.final()]);
}

/** Changes to a slot that nothing has used, and answers its database's name. */
function freshSlot(slot: string): string {
  // The switch also starts opening the database, so whatever has to be on disk before that must be
  // made first.
  setActiveDbSlot(slot);
  return `corvane_${slot}.db`;
}

/** From a page on. */
async function damage(name: string, page: number): Promise<void> {
  const file = readFileSync(pathOf(name));
  // Page 0 overwrites the salt as well; page 1 leaves the first 4096 bytes as they were.
  writeFileSync(pathOf(name), file.fill(1, page * 4096));
}

/** A database as versions before the encryption left it. */
async function makePlaintextDatabase(name: string): Promise<void> {
  // No key is set on this connection, so the file stays readable.
  const db = await openDatabase(name);
  await db.execute(`
    CREATE TABLE messages (id TEXT PRIMARY KEY, chat_id TEXT NOT NULL, direction TEXT NOT NULL,
      body TEXT NOT NULL, created_at INTEGER NOT NULL, delivery_status TEXT NOT NULL DEFAULT 'sent');
    CREATE TABLE ratchet_sessions (orvel_id TEXT PRIMARY KEY, state_json TEXT NOT NULL);
    INSERT INTO messages (id, chat_id, direction, body, created_at)
      VALUES ('m1', 'c', 'in', 'hello', 1), ('m2', 'c', 'in', 'again', 2);
    INSERT INTO ratchet_sessions VALUES ('peer', '{}');
    PRAGMA user_version = 12;`);
  await db.close();
}

test("a first start makes a key and an encrypted database, which opens as SQLCipher 4", async () => {
  // Waiting starts before the opening does, and must still end with it.
  const waiting = waitForDbReady();
  warmUpDb();
  await waiting;
  expect(getDbFatalError()).toBeNull();
  await withDb((db) => db.run("INSERT INTO chat_state (chat_id, draft) VALUES ('c', 'readable?')"));
  expect(readFileSync(pathOf("corvane.db")).includes("readable?")).toBe(false);
  expect(header("corvane.db")).not.toBe("SQLite format 3");

  // The salt stands where SQLite has its 16 bytes of title, so the decrypted page begins with the
  // page size: 0x10, 0 is 4096, big-endian.
  const firstPage = openFirstPage(readFileSync(pathOf("corvane.db")), await getDbKey());
  // Pages of 4096 bytes with 80 reserved, as SQLite's own header has them from its 17th byte.
  expect([...firstPage.subarray(0, 8)]).toEqual([0x10, 0, 1, 1, 80, 64, 32, 32]);
});

test("a plaintext database is encrypted in place and keeps all its rows", async () => {
  await makePlaintextDatabase("corvane_old.db");
  writeFileSync(pathOf("corvane_old.db.sqlcipher-enc"), "an export that was cut off");
  expect(header("corvane_old.db")).toBe("SQLite format 3");
  freshSlot("old");
  expect(await messageIds()).toEqual(["m1", "m2"]);
  expect(await withDb((db) => db.first("SELECT orvel_id FROM ratchet_sessions"))).toEqual({
    orvel_id: "peer",
  });
  expect(header("corvane_old.db")).not.toBe("SQLite format 3");
  expect(existsSync(pathOf("corvane_old.db.sqlcipher-enc"))).toBe(false);
});

test("a finished export is adopted when its database is gone", async () => {
  const name = freshSlot("halfway");
  await withDb((db) => db.run("INSERT INTO chat_state (chat_id) VALUES ('c')"));
  // Leaves the database only under the export's name. Starting with an empty one instead would
  // lose the row.
  await files.move(`file://${pathOf(name)}`, `file://${pathOf(name)}.sqlcipher-enc`);
  restartDb();
  expect(await withDb((db) => db.first("SELECT chat_id FROM chat_state"))).toEqual({
    chat_id: "c",
  });
});

test("a lost key is reported as such, and a deleted database starts anew", async () => {
  freshSlot("locked");
  await withDb(() => {});
  await ss.delete("orvel.locked.dbEncKey.b64");
  restartDb();
  // Resolves after a failed opening too, so the error can be read right afterwards.
  await waitForDbReady();
  expect(getDbFatalError()).toBeInstanceOf(DbKeyMismatchError);
  await expect(withDb(() => {})).rejects.toThrow(
    "database key mismatch: encrypted file, key not in secure store",
  );
  await deleteIdentitySlot("locked");
  restartDb();
  expect(await messageIds()).toEqual([]);
});

test.each<[string, (name: string) => Promise<void>]>([
  ["under another key", () => ss.set("orvel.changed.dbEncKey.b64", toB64(new Uint8Array(32)))],
  ["damaged at its start", (name) => damage(name, 0)],
  ["damaged further on", (name) => damage(name, 1)],
])("a database %s is reported as one that doesn't open", async (_, change) => {
  // The wrong key and both kinds of damage have to end in the same error, even where the first
  // page is still intact.
  const name = freshSlot("changed");
  await withDb(() => {});
  await change(name);
  restartDb();
  await waitForDbReady();
  expect(getDbFatalError()).toBeInstanceOf(DbKeyMismatchError);
  await deleteIdentitySlot("changed");
  // The next case uses the same slot, and `freshSlot` does nothing for a slot that is already
  // active. Only this restart clears the fatal error and opens a new database.
  restartDb();
});

test("a key that the store misses once isn't replaced", async () => {
  freshSlot("missed");
  await withDb((db) => db.run("INSERT INTO chat_state (chat_id) VALUES ('c')"));
  // Reads give null until the mock is restored. A new key stored on such a miss would replace the
  // one that the file needs.
  const read = vi.spyOn(secureStore, "getItem").mockResolvedValue(null);
  restartDb();
  await waitForDbReady();
  expect(getDbFatalError()).toBeInstanceOf(DbKeyMismatchError);
  read.mockRestore();
  restartDb(); // the next start
  expect(await withDb((db) => db.first("SELECT chat_id FROM chat_state"))).toEqual({
    chat_id: "c",
  });
});

test("a restart while the key is made doesn't make another one", async () => {
  // Taken before the spy is in place, so that the delayed write reaches the real store.
  const { setItem } = secureStore;
  vi.spyOn(secureStore, "setItem").mockImplementationOnce(async (name, value) => {
    // Comes before the key is stored, so the second opening finds none in the store either.
    restartDb();
    await pause(10);
    await setItem(name, value);
  });
  freshSlot("hasty");
  await waitForDbReady();
  // Forgets the key once more: the database opens only if the stored key is the one it was made
  // with.
  restartDb();
  expect(await messageIds()).toEqual([]);
});

test("a new database that is restarted while it opens isn't refused", async () => {
  let openings = 0;
  setFault("sqlite.open", async (work) => {
    // Counted before the wait, during which the other opening may arrive.
    const isFirst = ++openings === 1;
    const db = await work();
    if (isFirst) {
      await pause(50);
      return db;
    }
    const { execute } = db as SqliteConnection;
    const executeLate = async (sql: string) => {
      await execute(sql);
      if (sql.includes("PRAGMA key")) await pause(200); // while the first one makes the tables
    };
    return { ...db, execute: executeLate };
  });
  freshSlot("twice");
  // Starts a second opening of the same slot while the first is under way. `openSlot` runs both
  // under one lock, and the delays above would show it if they overlapped.
  restartDb();
  expect(await messageIds()).toEqual([]);
  setFault("sqlite.open", null);
});

test("a profile that is deleted while its database opens leaves neither file nor key", async () => {
  let openings = 0;
  setFault("sqlite.open", async (work) => {
    if (++openings === 1) await pause(200);
    return work();
  });
  const name = freshSlot("unwanted");
  const key = () => ss.get("orvel.unwanted.dbEncKey.b64");
  // Once the key is stored, the opening has got as far as the database, where the fault holds it
  // up.
  await vi.waitFor(async () => expect(await key()).not.toBeNull());
  freshSlot("kept");
  expect(await deleteIdentitySlot("unwanted")).toBe(true);
  // Longer than the 200 ms of the fault, so a late opening would have put its file back by now.
  await pause(300);
  setFault("sqlite.open", null);
  expect([existsSync(pathOf(name)), await key()]).toEqual([false, null]);
});

test("a file that can't be opened is no key mismatch", async () => {
  freshSlot("broken");
  await withDb(() => {});
  setFault("sqlite.first", "fail");
  restartDb();
  // The error comes through as it is and isn't kept as fatal, so the call after the fault is
  // cleared works without a restart.
  await expect(withDb(() => {})).rejects.toThrow("sqlite.first: fail");
  setFault("sqlite.first", null);
  expect(await messageIds()).toEqual([]);
});

test("opening deletes expired messages together with their media", async () => {
  freshSlot("expiry");
  const media = `${files.documentDirectory}media/old.jpg`;
  await files.writeBytes(media, new Uint8Array(3));
  await withDb((db) =>
    db.execute(`INSERT INTO messages (id, chat_id, direction, body, created_at, media_uri, expires_at)
      VALUES ('gone', 'c', 'in', '', 1, 'doc:media/old.jpg', 5), ('kept', 'c', 'in', '', 1, NULL, NULL);
      INSERT INTO media_uses VALUES ('doc:media/old.jpg', 'gone')`),
  );
  // Expired rows and their files go before the new connection is handed out, so the very next
  // query no longer sees them. The row without an expiry stays.
  restartDb();
  expect(await messageIds()).toEqual(["kept"]);
  expect((await files.info(media)).exists).toBe(false);
});
