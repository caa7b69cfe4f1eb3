/*
 * Runs databases through `openDatabase` and checks that a key hides the file's content, that rows
 * survive a close and reopen, and that databases opened in parallel don't share tables.
 */
import { expect, test } from "vitest";
import { fromUtf8 } from "@/utils/encoding";
import { files } from "../files";
import { openDatabase } from ".";

const KEY = `PRAGMA key = "x'${"0123456789abcdef".repeat(4)}'"`;
const folder = `${files.documentDirectory}SQLite/`;

test("a keyed file shows no SQLite header, keeps its rows, and opens with no other key", async () => {
  const first = await openDatabase("a.db");
  await first.execute(KEY);
  await first.execute("CREATE TABLE t (a TEXT, b INTEGER, c BLOB)");
  // Too large for 32 bits, so the INTEGER column shows whether the whole number survives. Bound as
  // a floating-point value, it would end in ".0" in the TEXT column.
  const time = 1_700_000_000_123;
  expect(
    await first.run("INSERT INTO t VALUES (?, ?, ?)", [time, time, new Uint8Array([1, 0])]),
  ).toEqual({ changes: 1 });
  await first.close();
  await expect(first.all("SELECT 1")).rejects.toThrow("Access to closed resource");
  // A plain SQLite file begins with exactly these 15 characters.
  expect(fromUtf8(await files.readBytes(`${folder}a.db`, 0, 15))).not.toBe("SQLite format 3");

  const again = await openDatabase("a.db");
  await again.execute(KEY);
  expect(await again.all("SELECT * FROM t")).toEqual([
    { a: String(time), b: time, c: new Uint8Array([1, 0]) },
  ]);
  expect(await again.first("SELECT * FROM t WHERE b = 0")).toBeNull();
  await again.close();

  const other = await openDatabase("a.db");
  // Only the zeros of the key change, so it stays well formed. The wrong key shows at the first
  // read, not when it is set.
  await other.execute(KEY.replaceAll("0", "1"));
  await expect(other.first("SELECT count(*) FROM sqlite_master")).rejects.toThrow(/not a database/);
  await other.close();
});

test("databases that are opened at the same moment stay apart", async () => {
  const names = ["b.db", "c.db", "d.db"];
  const write = async (name: string) => {
    const db = await openDatabase(name);
    await db.execute("CREATE TABLE t (a)");
    await db.run("INSERT INTO t VALUES (?)", [name]);
    return db;
  };
  const opened = await Promise.all(names.map(write));
  expect(await Promise.all(opened.map((db) => db.all("SELECT a FROM t")))).toEqual(
    names.map((name) => [{ a: name }]),
  );
});
