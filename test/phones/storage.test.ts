import { mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { openDatabase } from "@/platform/sqlite";
import type { Message } from "@/types/message";
import { startPhone } from "./phone";
import { until } from "./until";

/** Phones that are ended in the middle of something, and what they find when they start again. */

const parent = mkdtempSync(join(tmpdir(), "corvane-kill-"));
afterAll(() => rmSync(parent, { recursive: true, force: true }));
const newFolder = () => mkdtempSync(join(parent, "phone-"));

const startIdle = (folder: string) => startPhone({ folder, isIdle: true });
const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
const MOMENTS_MS = [1, 7, 20, 45, 90];

const secrets = (folder: string): unknown =>
  JSON.parse(readFileSync(join(folder, "secure-store.json"), "utf8"));

const messageOf = (n: number): Message => ({
  id: `m${n}`,
  chatId: "chat",
  direction: "out",
  body: `text ${n}`,
  createdAt: n,
});

test("every message that was reported as saved is there, and each one is whole", async () => {
  const folder = newFolder();
  let saved = 0;
  for (const moment of MOMENTS_MS) {
    const phone = await startIdle(folder);
    const found = await phone.app.db.loadMessagesByChat("chat");
    expect(found.length).toBeGreaterThanOrEqual(saved);
    expect(found.map(({ body }) => body)).toEqual(found.map((_, n) => `text ${n}`));
    saved = found.length;
    const writing = (async () => {
      for (;;) {
        await phone.app.db.saveMessage(messageOf(saved));
        saved += 1;
      }
    })().catch(() => {});
    await until(() => saved > 0);
    await pause(moment);
    await phone.kill();
    await writing;
  }
});

test("an old plaintext database survives a kill at any point of its encryption", async () => {
  const folder = newFolder();
  process.env.PHONE_FOLDER = folder;
  const old = await openDatabase("corvane.db");
  await old.execute(`
    CREATE TABLE messages (id TEXT PRIMARY KEY, chat_id TEXT NOT NULL, direction TEXT NOT NULL,
      body TEXT NOT NULL, created_at INTEGER NOT NULL);
    WITH RECURSIVE n(i) AS (SELECT 0 UNION ALL SELECT i + 1 FROM n WHERE i < 19999)
      INSERT INTO messages SELECT 'm' || i, 'chat' || (i % 100), 'in', 'text', i FROM n;`);
  await old.close();
  for (const moment of MOMENTS_MS) {
    const phone = await startIdle(folder);
    void phone.app.db.warmUpDb().catch(() => {});
    await pause(moment);
    await phone.kill();
  }
  const phone = await startIdle(folder);
  expect(await phone.app.db.loadMessagesByChat("chat7")).toHaveLength(200);
  const header = readFileSync(join(folder, "documents/SQLite/corvane.db")).subarray(0, 15);
  expect(header.toString("latin1")).not.toBe("SQLite format 3");
  await phone.kill();
});

test("a wipe that is cut off at any point is complete after the next start", async () => {
  for (const moment of MOMENTS_MS) {
    const folder = newFolder();
    const phone = await startIdle(folder);
    for (const slot of ["slot_2", "self"]) {
      await phone.app.db.setActiveDbSlot(slot);
      await phone.app.db.saveIdentity({
        orvelId: `own-${slot}`,
        publicKeyB64: "",
        secretKeyStored: "secret",
        signingSecretKeyStored: "secret",
        createdAt: 1,
      });
      await phone.app.mailbox.setContactMailboxRoot(`peer-of-${slot}`, "A".repeat(43).concat("="));
    }
    const photo = `${await phone.app.files.documentDirectory()}avatars/self_avatar.jpg`;
    await phone.app.files.writeBytes(photo, new Uint8Array(1));
    const filled = secrets(folder);
    void phone.app.db.wipeDatabase().catch(() => {});
    await expect.poll(() => secrets(folder), { interval: 1 }).not.toEqual(filled);
    await pause(moment);
    await phone.kill();

    const again = await startIdle(folder);
    await again.app.db.finishInterruptedWipe();
    await again.kill();
    const left = readdirSync(folder, { recursive: true, withFileTypes: true });
    expect(left.filter((entry) => entry.isFile()).map(({ name }) => name)).toEqual([
      "secure-store.json",
    ]);
    expect(secrets(folder)).toEqual({});
  }
});
