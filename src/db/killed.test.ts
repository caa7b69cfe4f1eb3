/*
 * Plays through a process that is killed in the middle of storage work, and checks what the next
 * start makes of it. A test brings a database into a known state, then runs one piece of work
 * while Node's file functions are swapped for ones that copy the database folder before they
 * write. Each copy then takes the place of the real folder, the database is opened anew, and the
 * same checks run on it. Copies are used in the order in which they were made, so what a test
 * noted at each copy can be matched to it.
 */
import fs from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { expect, test } from "vitest";
import { files } from "@/platform/files";
import { openDatabase } from "@/platform/sqlite";
import {
  closeActiveDatabase,
  deleteContactMessages,
  deleteExpiredMessages,
  getAllUnreadCounts,
  insertReceivedMessage,
  insertReceivedTogether,
  loadChatPreviews,
  loadMessagePage,
  loadMessagesByChat,
  loadPeerStateForAll,
  loadRatchetSession,
  resetDbConnection,
  saveMessage,
  saveRatchetSession,
  setActiveDbSlot,
  withDb,
} from "./local";

/** What is on the disk when the process ends between any two of its writes. */

const folder = `${files.documentDirectory}SQLite`.slice("file://".length);

type FileSystem = Record<string, (...args: unknown[]) => unknown>;
const sync = fs as unknown as FileSystem;
const promised = fs.promises as unknown as FileSystem;
const WRITES: [FileSystem, string][] = [
  [sync, "writeSync"],
  [sync, "ftruncateSync"],
  [sync, "rmSync"],
  [promised, "rename"],
  [promised, "rm"],
];

/**
 * The folder of the databases as it was whenever the work wrote to it, and at its end. Of the plain
 * writes every `nth` counts.
 */
async function foldersDuring(
  work: () => Promise<unknown>,
  nth = 1,
  onCopy = () => {},
): Promise<string[]> {
  const copies: string[] = [];
  let writes = 0;
  const copy = () => {
    const to = `${folder}-${copies.length}`;
    fs.cpSync(folder, to, { recursive: true });
    copies.push(to);
    onCopy();
  };
  // The originals are kept before any is replaced: the replacements call them, and they are put
  // back after the work.
  const originals = WRITES.map(([system, name]) => ({ system, name, write: system[name] }));
  for (const { system, name, write } of originals) {
    system[name] = (...args) => {
      // The copy comes before the write, so it shows the disk as a kill just ahead of that write
      // would leave it. Only `writeSync` is thinned out: with `nth` 8, its calls 0, 8 and 16 are
      // copied, while a rename, removal or truncation is copied each time.
      if (name !== "writeSync" || writes++ % nth === 0) copy();
      return write?.(...args);
    };
  }
  // Without this, modules that import these functions by name would go on calling the originals.
  syncBuiltinESMExports();
  await work();
  for (const { system, name, write } of originals) if (write) system[name] = write;
  syncBuiltinESMExports();
  copy();
  return copies;
}

/** Starts on each of the folders in turn. */
async function onEach(copies: readonly string[], check: () => Promise<void>): Promise<void> {
  for (const copy of copies) {
    // The connection has to be closed before its files are taken away, and reset afterwards, so
    // that the check opens what the copy holds. The rename uses the copy up.
    await closeActiveDatabase();
    fs.rmSync(folder, { recursive: true });
    fs.renameSync(copy, folder);
    resetDbConnection();
    await check();
  }
}

test("an old plaintext database is encrypted and brought up to date without a loss", async () => {
  const old = await openDatabase("corvane.db");
  await old.execute(`
    CREATE TABLE messages (id TEXT PRIMARY KEY, chat_id TEXT NOT NULL, direction TEXT NOT NULL,
      body TEXT NOT NULL, created_at INTEGER NOT NULL);
    CREATE TABLE ratchet_sessions (orvel_id TEXT PRIMARY KEY, state_json TEXT NOT NULL);
    WITH RECURSIVE n(i) AS (SELECT 0 UNION ALL SELECT i + 1 FROM n WHERE i < 19)
      INSERT INTO messages SELECT 'm' || i, 'chat', 'in', 'text', i FROM n;
    INSERT INTO ratchet_sessions VALUES ('peer', 'session');
    PRAGMA user_version = 1;`);
  await old.close();
  // Opening is the work here: the callback does nothing, so the copied writes are those of the
  // encryption and the migration.
  const copies = await foldersDuring(() => withDb(() => {}), 8);
  expect(copies.length).toBeGreaterThan(15);
  await onEach(copies, async () => {
    expect(await loadMessagesByChat("chat")).toHaveLength(20);
    expect(await loadRatchetSession("peer")).toBe("session");
    // Read after the loads, so a temporary file that a cut-off run left behind must be gone by
    // then.
    expect(fs.readdirSync(folder)).toEqual(["corvane.db"]);
  });
});

test("a message and its unread count are stored together or not at all", async () => {
  setActiveDbSlot("writes");
  // Creates the database beforehand, so that the copies show only the writes of the insertion.
  await withDb(() => {});
  const message = { id: "m", chatId: "chat", direction: "in", body: "text", createdAt: 1 } as const;
  const copies = await foldersDuring(() => insertReceivedMessage(message, true));
  const found: number[] = [];
  await onEach(copies, async () => {
    const { length } = await loadMessagesByChat("chat");
    expect(await getAllUnreadCounts()).toEqual(length > 0 ? { chat: 1 } : {});
    found.push(length);
  });
  // Both outcomes must turn up. If only one did, the copies would have missed the moment of the
  // commit.
  expect(new Set(found)).toEqual(new Set([0, 1]));
});

test("texts are stored together with the session that has read them, or not at all", async () => {
  setActiveDbSlot("together");
  await saveRatchetSession("peer", "before");
  const ids = ["a", "b", "c"];
  const text = { chatId: "peer", direction: "in", body: "text", createdAt: 1 } as const;
  const messages = ids.map((id) => ({ ...text, id }));
  const session = { text: "after", from: "current", becomesCurrent: true, readAt: 1 } as const;
  const receipt = { senderId: "peer", envelopeIds: ids, session };
  const copies = await foldersDuring(() => insertReceivedTogether("peer", messages, true, receipt));
  const found: unknown[] = [];
  await onEach(copies, async () => {
    const { handled, current } = await loadPeerStateForAll("peer", ids);
    const stored = await loadMessagesByChat("peer");
    // Joined into one string, so that the set compares by content: the old session with nothing
    // handled and nothing stored gives "before,,".
    found.push([current?.text, [...handled].sort(), stored.map(({ id }) => id)].join());
  });
  expect(new Set(found)).toEqual(new Set(["before,,", "after,a,b,c,a,b,c"]));
});

test("a deleted chat is gone at once, with its pictures, and nothing brings any of it back", async () => {
  setActiveDbSlot("cleared");
  const photo = `${files.documentDirectory}media/photo.jpg`;
  const photoPath = photo.slice("file://".length);
  const writePhoto = () => files.writeBytes(photo, new Uint8Array(1));
  await writePhoto();
  await withDb((db) =>
    db.execute(`WITH RECURSIVE n(i) AS (SELECT 0 UNION ALL SELECT i + 1 FROM n WHERE i < 1199)
      INSERT INTO messages (id, chat_id, direction, body, created_at)
        SELECT 'm' || i, 'chat', 'in', 'text', i FROM n`),
  );
  const message = { chatId: "chat", direction: "in", body: "", createdAt: 5000 } as const;
  await saveMessage({ ...message, id: "photo", mediaUri: photo });
  const hadPhoto: boolean[] = [];
  const copies = await foldersDuring(
    () => deleteContactMessages("chat"),
    40,
    () => hadPhoto.push(fs.existsSync(photoPath)),
  );
  expect(hadPhoto.at(-1)).toBe(false);

  const found = new Set<number>();
  await onEach(copies, async () => {
    // The photo lies outside the copied folder, so its state is noted at each copy and restored
    // here, in step with the copies.
    if (hadPhoto.shift()) await writePhoto();
    const { length } = await loadMessagesByChat("chat");
    expect(await loadMessagePage("chat")).toHaveLength(Math.min(length, 50));
    expect(Object.keys(await loadChatPreviews())).toHaveLength(length > 0 ? 1 : 0);
    // Older than nearly all of the deleted messages, it must still survive the cleaning up that
    // follows.
    await insertReceivedMessage({ ...message, id: "new", createdAt: 1 });
    await deleteExpiredMessages();
    const rows = await withDb((db) => db.first("SELECT count(*) AS rows FROM messages"));
    // Counts the rows themselves: ones that are hidden but not yet deleted would show up here.
    expect(rows).toEqual({ rows: length + 1 });
    expect(fs.existsSync(photoPath)).toBe(length > 0);
    found.add(length);
  });
  // The 1200 inserted messages and the one with the photo: the chat is seen whole or empty, never
  // in part.
  expect(found).toEqual(new Set([0, 1201]));
});
