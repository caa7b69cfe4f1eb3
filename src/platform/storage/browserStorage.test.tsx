/*
 * Exercises files, databases and secrets together with the browser's storage behind them. Some
 * tests stay with the services; others read the IndexedDB stores directly, to see what would be
 * left if the page were killed. The tests share one storage, so the documents and cache folders
 * are emptied after each.
 */
import { afterEach, expect, test, vi } from "vitest";
import { bootPlatform } from "../boot";
import { files } from "../files";
import { secureStore } from "../secureStore";
import { openDatabase } from "../sqlite";
import { pagedFiles } from "../sqlite/pagedFiles";
import { read } from "./browserStore";

const KEY = `PRAGMA key = "x'${"0123456789abcdef".repeat(4)}'"`;
const folder = `${files.documentDirectory}SQLite/`;
/**
 * Latin-1 gives every byte one character, so sealed bytes decode without error and plain ASCII
 * text in them can still be searched for.
 */
const text = (bytes: Uint8Array) => new TextDecoder("latin1").decode(bytes);
const bytes = (...values: number[]) => new Uint8Array(values);

afterEach(async () => {
  // Comes first, so that a `put` that still throws can't get in the way of the removals.
  vi.restoreAllMocks();
  await files.remove(files.documentDirectory);
  await files.remove(files.cacheDirectory);
});

async function openKeyed(name: string) {
  const db = await openDatabase(name);
  await db.execute(KEY);
  return db;
}

/** What a killed page leaves: the file as the browser's storage has it. */
async function reopenFromStorage(name: string) {
  const copy = `copy-of-${name}`;
  const keys = await read("pagedFiles", (store) => store.getAllKeys());
  const entries = await read<{ id: number; size: number }[]>("pagedFiles", (store) =>
    store.getAll(),
  );
  // Both reads answer in key order, so one index fits both. An unknown name gives index -1 and so
  // no entry; id -1 then matches no pieces, and the copy is empty.
  const { id, size } = entries[keys.indexOf(`/documents/SQLite/${name}`)] ?? { id: -1, size: 0 };
  const range = IDBKeyRange.bound([id, 0], [id, Infinity]);
  const pieces = await read<Uint8Array[]>("pages", (store) => store.getAll(range));
  const content = new Uint8Array(await new Blob(pieces as Uint8Array<ArrayBuffer>[]).arrayBuffer());
  // Holds only if no piece is missing and the last one is cut at the file's end, since the pieces
  // are simply joined.
  expect(content.length).toBe(size);
  await files.writeBytes(folder + copy, content);
  return openKeyed(copy);
}

test("the browser's storage has every committed row, sealed, and no half transaction", async () => {
  await bootPlatform();
  const db = await openKeyed("a.db");
  await db.execute("CREATE TABLE t (a TEXT)");
  // Ten rows of 2,500 characters and ten of 3,000 make 55,000 bytes, so the file spans several
  // pieces of 16,384.
  for (let i = 0; i < 20; i++) await db.run("INSERT INTO t VALUES (?)", [`row ${i}`.repeat(500)]);
  await db.execute("BEGIN");
  await db.run("DELETE FROM t");
  // The transaction is still open and its delete has run, yet the storage must show the 20 rows of
  // the last commit.
  const stored = await reopenFromStorage("a.db");
  expect(await stored.first("SELECT count(*) AS n FROM t")).toEqual({ n: 20 });
  await stored.close();
  expect(text(await files.readBytes(`${folder}copy-of-a.db`))).not.toMatch(/row 1|SQLite format/);
  await db.execute("ROLLBACK");
  expect(await db.first("SELECT count(*) AS n FROM t")).toEqual({ n: 20 });
  await db.close();
});

test("without room a write fails and changes nothing, and what is there can be read", async () => {
  const db = await openKeyed("full.db");
  await db.execute("CREATE TABLE t (a TEXT)");
  await db.run("INSERT INTO t VALUES ('first')");
  // The throw comes inside the work of `write`, which aborts the transaction, so deletes made
  // earlier in it are undone as well. Reads don't use `put` and go on working.
  vi.spyOn(IDBObjectStore.prototype, "put").mockImplementation(() => {
    throw new DOMException("the disk is full", "QuotaExceededError");
  });
  // One statement that commits by itself, then an explicit transaction. The second round needs the
  // first to have put the file back, or its row would be gone.
  for (const work of ["DELETE FROM t", "BEGIN; DELETE FROM t; DROP TABLE t; COMMIT"]) {
    await expect(db.execute(work)).rejects.toThrow("the disk is full");
    expect(await db.all("SELECT a FROM t")).toEqual([{ a: "first" }]);
  }
  vi.restoreAllMocks();
  await db.run("INSERT INTO t VALUES ('second')");
  const stored = await reopenFromStorage("full.db");
  expect(await stored.all("SELECT a FROM t")).toEqual([{ a: "first" }, { a: "second" }]);
  await Promise.all([stored.close(), db.close()]);
});

test("files of the engine and of the app are the same", async () => {
  const db = await openKeyed("a.db");
  await db.execute("CREATE TABLE t (a TEXT)");
  await db.close();
  expect((await files.info(`${folder}a.db`)).size).toBeGreaterThan(4000);
  await files.move(`${folder}a.db`, `${folder}b.db`);
  expect(await files.list(folder)).toEqual(["b.db"]);
  await files.remove(folder);
  expect(pagedFiles.paths()).toEqual([]);
  // Pieces lie under the file's id, not its path, so they have to go separately from the name.
  expect(await read("pages", (store) => store.count())).toBe(0);
});

test("files are written, extended, read in part, moved, listed and deleted", async () => {
  const [from, to] = [`${files.cacheDirectory}a/b.jpg`, `${files.documentDirectory}media/c d.jpg`];
  await files.writeBytes(from, bytes(1, 2, 3));
  await files.appendBytes(from, bytes(4, 5));
  // Offset 1 and length 3 give 2, 3, 4, which reaches across the place where the append began.
  expect(await files.readBytes(from, 1, 3)).toEqual(bytes(2, 3, 4));
  await files.move(from, to);
  expect((await files.info(from)).exists).toBe(false);
  expect(await files.info(to)).toEqual({ exists: true, isDirectory: false, size: 5 });
  expect(await files.list(files.documentDirectory)).toEqual(["media"]);
  const view = await fetch(await files.viewUri(to));
  expect(new Uint8Array(await view.arrayBuffer())).toEqual(bytes(1, 2, 3, 4, 5));
  await files.remove(`${files.documentDirectory}media/`);
  expect(await files.list(files.documentDirectory)).toEqual([]);
});

test("secrets are kept and deleted", async () => {
  await secureStore.setItem("a", "1");
  expect(await secureStore.getItem("a")).toBe("1");
  await secureStore.deleteItem("a");
  expect(await secureStore.getItem("a")).toBeNull();
});
