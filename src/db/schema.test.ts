/*
 * Builds databases as they stood at each earlier schema version, runs `initSchema` on them and
 * compares the result with a new one. `FIRST_VERSION` gives the starting tables, `ADDED` the
 * columns up to a chosen version, `ROWS` the contents, some of them malformed, and `MENDED` what
 * the messages must look like afterwards. `expectPresent` holds the shape that all must reach, so
 * a change of the schema has to be entered there, too. Further tests cover an older table of left
 * groups and a set-up that fails.
 */
import { expect, test } from "vitest";
import { openDatabase } from "@/platform/sqlite";
import type { SqliteConnection } from "@/platform/sqlite/types";
import { initSchema } from "./schema";

/**
 * Stays as it is when the schema grows: later columns belong in `ADDED`, or the upgrades would
 * start from tables that already have them.
 */
const FIRST_VERSION = `
  CREATE TABLE contacts (orvel_id TEXT PRIMARY KEY, public_key_b64 TEXT NOT NULL,
    name TEXT NOT NULL, verified INTEGER NOT NULL DEFAULT 0, added_at INTEGER NOT NULL);
  CREATE TABLE messages (id TEXT PRIMARY KEY, chat_id TEXT NOT NULL, direction TEXT NOT NULL,
    body TEXT NOT NULL, created_at INTEGER NOT NULL);
  CREATE TABLE ratchet_sessions (orvel_id TEXT PRIMARY KEY, state_json TEXT NOT NULL);
  CREATE TABLE groups (id TEXT PRIMARY KEY, name TEXT NOT NULL, members TEXT NOT NULL,
    created_at INTEGER NOT NULL);
  CREATE TABLE scheduled_messages (id TEXT PRIMARY KEY, recipient_orvel_id TEXT NOT NULL,
    encrypted_payload TEXT NOT NULL, send_at INTEGER NOT NULL, created_at INTEGER NOT NULL,
    status TEXT NOT NULL DEFAULT 'pending', retry_count INTEGER NOT NULL DEFAULT 0);
  CREATE TABLE outbox (job_id TEXT PRIMARY KEY, msg_id TEXT NOT NULL,
    recipient_orvel_id TEXT NOT NULL, recipient_pubkey_b64 TEXT NOT NULL, payload TEXT NOT NULL,
    kind TEXT NOT NULL, group_id TEXT, created_at INTEGER NOT NULL,
    attempts INTEGER NOT NULL DEFAULT 0);`;

/** What the versions after the first one added. */
const ADDED: readonly [version: number, table: string, columns: string][] = [
  [2, "messages", "delivery_status TEXT NOT NULL DEFAULT 'sent'"],
  [3, "groups", "admin_only_invite INTEGER NOT NULL DEFAULT 1"],
  [3, "groups", "moderate_new_members INTEGER NOT NULL DEFAULT 0"],
  [3, "groups", "admin_id TEXT"],
  [3, "groups", "admin_sig TEXT"],
  [4, "groups", "moderators TEXT"],
  [7, "scheduled_messages", "group_id TEXT"],
  [7, "scheduled_messages", "post_meta TEXT"],
  [8, "groups", "roster_version INTEGER"],
  [9, "groups", "permissions TEXT"],
  [9, "groups", "gov_sig TEXT"],
  [9, "groups", "gov_version INTEGER"],
  [10, "groups", "pending INTEGER"],
  [11, "scheduled_messages", "channel_id TEXT"],
  [12, "messages", "sender_id TEXT"],
  [13, "outbox", "next_attempt_at INTEGER NOT NULL DEFAULT 0"],
];

/**
 * SQLite accepts all of this: a column's type is only a preference, and a text primary key may be
 * NULL. Inserts into tables that `ADDED` widens name their columns, so they fit at every version.
 */
const ROWS = `
  INSERT INTO ratchet_sessions VALUES ('peer', '{}');
  INSERT INTO groups (id, name, members, created_at) VALUES ('g', 'G', 'no list', 'no time');
  INSERT INTO outbox (job_id, msg_id, recipient_orvel_id, recipient_pubkey_b64, payload, kind, created_at)
    VALUES ('j', 'm', 'peer', '', '', 'direct', 1);
  INSERT INTO messages (id, chat_id, direction, body, created_at) VALUES
    ('sound', 'c', 'in', 'text', 1), ('bytes', 'c', 'sideways', x'74657874', 2), ('', '', '', '', 'no time'),
    ('half an envelope', 'c', 'in', 'encv1:{"ct":', -1), (NULL, 'c', 'in', 'no id', 3.5);`;

/**
 * A time that isn't a number becomes 0, 3.5 is cut to 3, and -1 stays. The row without an id is
 * the fifth, hence "row-5". The broken envelope isn't touched: only its type matters here, not
 * whether it opens.
 */
const MENDED = [
  { id: "sound", body: "text", created_at: 1 },
  { id: "bytes", body: "text", created_at: 2 },
  { id: "", body: "", created_at: 0 },
  { id: "half an envelope", body: 'encv1:{"ct":', created_at: -1 },
  { id: "row-5", body: "no id", created_at: 3 },
];

const columns = async (db: SqliteConnection, table: string) =>
  (await db.all<{ name: string }>("SELECT name FROM pragma_table_info(?)", [table])).map(
    ({ name }) => name,
  );
const count = async (db: SqliteConnection, table: string) =>
  (await db.first<{ n: number }>(`SELECT count(*) AS n FROM ${table}`))?.n;

async function expectPresent(db: SqliteConnection): Promise<void> {
  expect(await db.first("PRAGMA user_version")).toEqual({ user_version: 14 });
  // Numbers of columns. A new column in one of these tables raises its number here.
  const widths = { contacts: 24, messages: 20, chat_state: 5, outbox: 14, groups: 23 };
  for (const [table, width] of Object.entries(widths)) {
    // The second argument of `expect` names the table when the check fails.
    expect(await columns(db, table), table).toHaveLength(width);
  }
}

test("a new database is at the present version, and a second set-up changes nothing", async () => {
  const db = await openDatabase("new.db");
  await initSchema(db);
  await expectPresent(db);
  const latest = ["caps", "nickname", "proven_signing_key"];
  // Checks the order as well as the names: these must be the last three columns.
  expect((await columns(db, "contacts")).slice(-3)).toEqual(latest);
  // SQLite raises this counter with every change to the schema, so an equal value means that the
  // second run neither created nor altered anything.
  const before = await db.first("PRAGMA schema_version");
  await initSchema(db);
  expect(await db.first("PRAGMA schema_version")).toEqual(before);
  await db.close();
});

// Runs for 0 to 13, every version below the present 14. Version 0 stands for tables whose version
// was never set.
test.each(Array.from({ length: 14 }, (_, version) => version))(
  "version %i comes up to date with every row, and malformed ones can be read",
  async (version) => {
    const db = await openDatabase(`v${version}.db`);
    await db.execute(FIRST_VERSION);
    for (const [since, table, column] of ADDED) {
      // Version 7, for example, gets the columns of 2, 3, 4 and 7 but not those of 8 and later.
      // Versions 0 and 1 get none and differ only in the number.
      if (since <= version) await db.execute(`ALTER TABLE ${table} ADD COLUMN ${column}`);
    }
    await db.execute(`${ROWS} PRAGMA user_version = ${version}`);
    await initSchema(db);
    await expectPresent(db);
    // Sorting by rowid gives the order of insertion, which has to survive the mending.
    expect(await db.all("SELECT id, body, created_at FROM messages ORDER BY rowid")).toEqual(
      MENDED,
    );
    // Up to version 12 the job had no `next_attempt_at`, so 0 must be filled in; `bubble_id` is
    // new to all of them and starts as null.
    expect(await db.first("SELECT next_attempt_at, bubble_id FROM outbox")).toEqual({
      next_attempt_at: 0,
      bubble_id: null,
    });
    // Its members and its time are malformed, and still the group mustn't be dropped.
    expect(await count(db, "groups")).toBe(1);
    // Sessions are discarded only when coming from version 0; from 1 to 13 the row has to be kept.
    expect(await count(db, "ratchet_sessions")).toBe(version === 0 ? 0 : 1);
    await db.close();
  },
);

test("a group that was left stays left", async () => {
  const db = await openDatabase("left.db");
  await db.execute(`CREATE TABLE left_groups (group_id TEXT PRIMARY KEY, own_count INTEGER NOT NULL);
    INSERT INTO left_groups VALUES ('group_a', 3);`);
  // Run twice, to show that carrying the old rows over a second time neither doubles nor loses
  // them.
  await initSchema(db);
  await initSchema(db);
  // The old table knew no owner, so that stays empty, while the count of 3 is carried over.
  const left = [{ group_id: "group_a", owner_id: "", own_count: 3 }];
  expect(await db.all("SELECT * FROM departures")).toEqual(left);
  await db.close();
});

test("a column that can't be added fails the set-up and changes nothing", async () => {
  const db = await openDatabase("view.db");
  // A view takes the name of a table that the set-up needs to extend, and SQLite can't add columns
  // to a view.
  await db.execute("CREATE VIEW chat_state AS SELECT 1 AS chat_id");
  await expect(initSchema(db)).rejects.toThrow(/view/i);
  // Still 0, so the failed run hasn't marked the database as up to date, and the next one starts
  // from the same point.
  expect(await db.first("PRAGMA user_version")).toEqual({ user_version: 0 });
  await db.close();
});
