/*
 * Creates the SQLite tables and brings a database from any earlier state up to the present one.
 * `initSchema` sets up the connection first and then hands over to `bringUpToDate`, which works
 * inside one transaction. There the order counts: tables, numbered steps, later columns, then the
 * indexes and triggers that name those columns, and last the repair and completion of rows.
 * Progress is kept in the database itself, partly as `user_version` and partly as the columns that
 * are found in it, so the whole run can be repeated at each opening.
 */
import type { SqliteConnection } from "@/platform/sqlite/types";
import { messageOf } from "@/utils/messageOf";
import { isKeyMismatch } from "./connection/errors";
import { mendImpossibleTimes, mendMalformedRows } from "./connection/malformedRows";
import { inTransaction } from "./connection/transaction";
import { CHAT_PREVIEWS, followNewestMessages } from "./messages/chatPreviews";
import { CLEARED_CHATS } from "./messages/clearedChats";
import { STOP_FOLLOWING_MEDIA } from "./messages/mediaUses";
import { takeOverUnreadCounts } from "./messages/olderUnread";

/** New tables go here, new columns into `LATER_COLUMNS`. */
const TABLES = `
CREATE TABLE IF NOT EXISTS identity (
  slot TEXT PRIMARY KEY,
  orvel_id TEXT NOT NULL,
  public_key_b64 TEXT NOT NULL,
  signing_public_key_b64 TEXT NOT NULL,
  created_at INTEGER NOT NULL
);
CREATE TABLE IF NOT EXISTS unfinished_restores (
  slot TEXT PRIMARY KEY,
  contacts TEXT NOT NULL,
  items TEXT
) WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS contacts (
  orvel_id TEXT PRIMARY KEY,
  public_key_b64 TEXT NOT NULL,
  signing_public_key_b64 TEXT NOT NULL,
  name TEXT NOT NULL,
  verified INTEGER NOT NULL DEFAULT 0,
  added_at INTEGER NOT NULL,
  color TEXT,
  avatar_image TEXT,
  relay_onion TEXT
);
CREATE TABLE IF NOT EXISTS removed_contacts (
  orvel_id TEXT PRIMARY KEY,
  public_key_b64 TEXT NOT NULL,
  signing_public_key_b64 TEXT NOT NULL,
  relay_onion TEXT
);
CREATE TABLE IF NOT EXISTS replaced_signing_keys (
  orvel_id TEXT NOT NULL,
  public_key_b64 TEXT NOT NULL,
  PRIMARY KEY (orvel_id, public_key_b64)
) WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS messages (
  id TEXT PRIMARY KEY,
  chat_id TEXT NOT NULL,
  direction TEXT NOT NULL,
  body TEXT NOT NULL,
  created_at INTEGER NOT NULL,
  type TEXT,
  media_uri TEXT,
  reply_to_id TEXT,
  reactions TEXT,
  starred INTEGER NOT NULL DEFAULT 0,
  deleted INTEGER NOT NULL DEFAULT 0,
  delivery_status TEXT NOT NULL DEFAULT 'sent',
  expires_at INTEGER,
  sender_id TEXT
);
CREATE TABLE IF NOT EXISTS ratchet_sessions (
  orvel_id TEXT PRIMARY KEY,
  state_json TEXT NOT NULL
);
CREATE TABLE IF NOT EXISTS former_sessions (
  id INTEGER PRIMARY KEY,
  orvel_id TEXT NOT NULL,
  state_json TEXT NOT NULL,
  used_at INTEGER NOT NULL
);
CREATE TABLE IF NOT EXISTS answered_openings (
  orvel_id TEXT NOT NULL,
  opening TEXT NOT NULL,
  spk_id INTEGER NOT NULL,
  PRIMARY KEY (orvel_id, opening)
) WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS handled_envelopes (
  sender_id TEXT NOT NULL,
  envelope_id TEXT NOT NULL,
  handled_at INTEGER NOT NULL,
  PRIMARY KEY (sender_id, envelope_id)
) WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS text_gaps (
  id INTEGER PRIMARY KEY,
  sender_id TEXT NOT NULL,
  chat_id TEXT NOT NULL,
  names TEXT NOT NULL,
  since INTEGER NOT NULL,
  noted_at INTEGER NOT NULL,
  requests_left INTEGER NOT NULL,
  asked_at INTEGER,
  UNIQUE (sender_id, names)
);
CREATE TABLE IF NOT EXISTS repeats (
  peer_id TEXT NOT NULL,
  item TEXT NOT NULL,
  count INTEGER NOT NULL,
  since INTEGER NOT NULL,
  PRIMARY KEY (peer_id, item)
) WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS unheard_peers (
  orvel_id TEXT PRIMARY KEY,
  since INTEGER NOT NULL
) WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS groups (
  id TEXT PRIMARY KEY,
  name TEXT NOT NULL,
  members TEXT NOT NULL,
  created_at INTEGER NOT NULL,
  avatar_color TEXT,
  avatar_image TEXT,
  admin_only_invite INTEGER NOT NULL DEFAULT 1,
  moderate_new_members INTEGER NOT NULL DEFAULT 0,
  admin_id TEXT,
  admin_sig TEXT,
  moderators TEXT,
  roster_version INTEGER,
  permissions TEXT,
  gov_sig TEXT,
  gov_version INTEGER,
  pending INTEGER,
  admins TEXT,
  admin_sig_by TEXT,
  removed INTEGER
);
CREATE TABLE IF NOT EXISTS chat_state (
  chat_id TEXT PRIMARY KEY,
  draft TEXT,
  unread_count INTEGER NOT NULL DEFAULT 0
);
CREATE TABLE IF NOT EXISTS unasked_media (
  chat_id TEXT PRIMARY KEY,
  day INTEGER NOT NULL,
  bytes INTEGER NOT NULL
) WITHOUT ROWID;
${CHAT_PREVIEWS}
${CLEARED_CHATS}
CREATE TABLE IF NOT EXISTS past_texts (
  chat_id TEXT NOT NULL,
  id TEXT NOT NULL,
  sent_at INTEGER NOT NULL,
  PRIMARY KEY (chat_id, id)
) WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS taken_back (
  message_id TEXT PRIMARY KEY,
  peer_id TEXT NOT NULL,
  deleted_at INTEGER NOT NULL
) WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS call_history (
  id TEXT PRIMARY KEY,
  contact_id TEXT NOT NULL,
  direction TEXT NOT NULL,
  media TEXT NOT NULL,
  status TEXT NOT NULL,
  started_at INTEGER NOT NULL,
  duration_s INTEGER NOT NULL DEFAULT 0
);
CREATE TABLE IF NOT EXISTS polls (
  id TEXT PRIMARY KEY,
  question TEXT NOT NULL,
  options TEXT NOT NULL,
  votes TEXT NOT NULL,
  created_at INTEGER NOT NULL,
  group_id TEXT NOT NULL
);
CREATE TABLE IF NOT EXISTS scheduled_messages (
  id TEXT PRIMARY KEY,
  recipient_orvel_id TEXT NOT NULL,
  encrypted_payload TEXT NOT NULL,
  send_at INTEGER NOT NULL,
  created_at INTEGER NOT NULL,
  status TEXT NOT NULL DEFAULT 'pending',
  retry_count INTEGER NOT NULL DEFAULT 0,
  group_id TEXT,
  post_meta TEXT,
  channel_id TEXT
);
CREATE TABLE IF NOT EXISTS channel_feed (
  channel_id TEXT PRIMARY KEY,
  posts_enc TEXT NOT NULL,
  updated_at INTEGER NOT NULL
);
CREATE TABLE IF NOT EXISTS channel_posts (
  channel_id TEXT NOT NULL,
  id TEXT NOT NULL,
  post_enc TEXT NOT NULL,
  PRIMARY KEY (channel_id, id)
);
CREATE TABLE IF NOT EXISTS outbox (
  job_id TEXT PRIMARY KEY,
  msg_id TEXT NOT NULL,
  recipient_orvel_id TEXT NOT NULL,
  recipient_pubkey_b64 TEXT NOT NULL,
  payload TEXT NOT NULL,
  kind TEXT NOT NULL,
  group_id TEXT,
  created_at INTEGER NOT NULL,
  attempts INTEGER NOT NULL DEFAULT 0,
  next_attempt_at INTEGER NOT NULL DEFAULT 0,
  bubble_id TEXT
);
CREATE TABLE IF NOT EXISTS outbox_payloads (
  id TEXT PRIMARY KEY,
  payload TEXT NOT NULL
);
CREATE TABLE IF NOT EXISTS wake_ups (
  orvel_id TEXT PRIMARY KEY,
  sent_at INTEGER NOT NULL
) WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS group_members (
  group_id TEXT NOT NULL,
  orvel_id TEXT NOT NULL,
  known_since INTEGER NOT NULL,
  PRIMARY KEY (group_id, orvel_id)
) WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS owners_lists (
  group_id TEXT PRIMARY KEY,
  list TEXT NOT NULL
) WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS departures (
  group_id TEXT NOT NULL,
  owner_id TEXT NOT NULL,
  own_count INTEGER NOT NULL,
  PRIMARY KEY (group_id, owner_id)
) WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS prekey_secrets (
  slot TEXT NOT NULL,
  kind TEXT NOT NULL,
  key_id INTEGER NOT NULL,
  secret_b64 TEXT NOT NULL,
  PRIMARY KEY (slot, kind, key_id)
);
CREATE INDEX IF NOT EXISTS idx_messages_chat ON messages (chat_id, created_at);
CREATE INDEX IF NOT EXISTS idx_calls_contact ON call_history (contact_id, started_at);
CREATE INDEX IF NOT EXISTS idx_scheduled_send_at ON scheduled_messages (send_at, status);
CREATE INDEX IF NOT EXISTS idx_outbox_created ON outbox (created_at);
`;

/**
 * Taken from the SQL text, so that the list can't fall behind it: "CREATE TABLE IF NOT EXISTS
 * contacts (" yields "contacts". The pattern needs exactly this wording with single spaces. A
 * table that is declared in another way is still created, but `mendMalformedRows` isn't told of
 * it. The default value is there for the type checker, since the group takes part in every match.
 */
const TABLE_NAMES = Array.from(
  TABLES.matchAll(/CREATE TABLE IF NOT EXISTS (\w+)/g),
  ([, table = ""]) => table,
);

/**
 * Several outbox rows may share one stored payload, and the last one to let go of it removes it.
 * With three jobs on payload p, the first two deletions still find another row with p and leave
 * it; the third finds none and deletes it. AFTER matters here: the row has gone or changed by
 * then, so it doesn't count as a user of its own old payload. As the triggers are created with IF
 * NOT EXISTS, a changed body needs a new name or a DROP to reach existing databases.
 */
const dropUnusedPayload = (event: string, name: string): string => `
CREATE TRIGGER IF NOT EXISTS outbox_payload_${name} AFTER ${event} ON outbox
WHEN OLD.payload_id IS NOT NULL BEGIN
  DELETE FROM outbox_payloads WHERE id = OLD.payload_id
    AND NOT EXISTS (SELECT 1 FROM outbox WHERE payload_id = OLD.payload_id);
END;`;

/**
 * A job lets go of its payload in two ways: its row is deleted, or its `payload_id` is set to
 * something else, null included. An update that sets the same id again also fires the trigger, but
 * then the row itself still refers to the payload, which therefore stays.
 */
const DROP_UNUSED_PAYLOADS = [
  dropUnusedPayload("DELETE", "done"),
  dropUnusedPayload("UPDATE OF payload_id", "replaced"),
].join("\n");

/** On columns that a database of an older version gets only now. */
const LATER_INDEXES = `
CREATE INDEX IF NOT EXISTS idx_outbox_due ON outbox (next_attempt_at);
CREATE INDEX IF NOT EXISTS idx_outbox_bubble ON outbox (bubble_id);
CREATE INDEX IF NOT EXISTS idx_outbox_payload ON outbox (payload_id)
  WHERE payload_id IS NOT NULL;
-- the deletion of expired messages, every second
CREATE INDEX IF NOT EXISTS idx_messages_expiry ON messages (expires_at) WHERE expires_at IS NOT NULL;
-- the pinned message of every chat
CREATE INDEX IF NOT EXISTS idx_messages_pinned ON messages (chat_id, created_at) WHERE pinned = 1;
-- outgoing messages that no outbox job serves any more
CREATE INDEX IF NOT EXISTS idx_messages_pending ON messages (created_at)
  WHERE delivery_status = 'pending' AND direction = 'out';
-- the own message before another one
CREATE INDEX IF NOT EXISTS idx_messages_own ON messages (chat_id, created_at)
  WHERE direction = 'out';
-- what isn't read yet
CREATE INDEX IF NOT EXISTS idx_messages_unread ON messages (chat_id, created_at) WHERE unread = 1;
-- the search, newest first over all chats
CREATE INDEX IF NOT EXISTS idx_messages_time ON messages (created_at);
-- the sessions that a peer may still write in
CREATE INDEX IF NOT EXISTS idx_former_sessions ON former_sessions (orvel_id, used_at);
-- the deletion of what no mail will come for
CREATE INDEX IF NOT EXISTS idx_former_sessions_used ON former_sessions (used_at);
CREATE INDEX IF NOT EXISTS idx_handled_at ON handled_envelopes (handled_at);
`;

/**
 * Each string is a whole column definition, as it goes behind ADD COLUMN. What stands before its
 * first space has to be the bare column name, because `addColumns` looks for that in the database.
 * A table may have several entries, as `contacts` has in `LATER_COLUMNS`.
 */
type Columns = { table: string; columns: readonly string[] };

/** What each version changed. Every step can be repeated. A new one is for rows that must change. */
const STEPS: readonly { version: number; sql?: string; add?: Columns }[] = [
  { version: 1, sql: "DELETE FROM ratchet_sessions" },
  {
    version: 2,
    add: { table: "messages", columns: ["delivery_status TEXT NOT NULL DEFAULT 'sent'"] },
  },
  {
    version: 3,
    add: {
      table: "groups",
      columns: [
        "admin_only_invite INTEGER NOT NULL DEFAULT 1",
        "moderate_new_members INTEGER NOT NULL DEFAULT 0",
        "admin_id TEXT",
        "admin_sig TEXT",
      ],
    },
  },
  { version: 4, add: { table: "groups", columns: ["moderators TEXT"] } },
  { version: 5 },
  { version: 6 },
  {
    version: 7,
    add: { table: "scheduled_messages", columns: ["group_id TEXT", "post_meta TEXT"] },
  },
  { version: 8, add: { table: "groups", columns: ["roster_version INTEGER"] } },
  {
    version: 9,
    add: { table: "groups", columns: ["permissions TEXT", "gov_sig TEXT", "gov_version INTEGER"] },
  },
  { version: 10, add: { table: "groups", columns: ["pending INTEGER"] } },
  { version: 11, add: { table: "scheduled_messages", columns: ["channel_id TEXT"] } },
  { version: 12, add: { table: "messages", columns: ["sender_id TEXT"] } },
  {
    version: 13,
    add: { table: "outbox", columns: ["next_attempt_at INTEGER NOT NULL DEFAULT 0"] },
  },
  { version: 14, add: { table: "outbox", columns: ["bubble_id TEXT"] } },
];

/**
 * A new column goes here, behind the others of its table; a NOT NULL one needs a default. Whatever
 * its version, a database gets the columns that it lacks when it is opened.
 */
const LATER_COLUMNS: readonly Columns[] = [
  { table: "channel_feed", columns: ["progress TEXT"] },
  {
    table: "contacts",
    columns: ["signing_public_key_b64 TEXT DEFAULT ''", "color TEXT", "avatar_image TEXT"],
  },
  {
    table: "groups",
    columns: [
      "avatar_color TEXT",
      "avatar_image TEXT",
      "admins TEXT",
      "admin_sig_by TEXT",
      "removed INTEGER",
      "counts TEXT",
      "owner_key TEXT",
      "counts_sig TEXT",
      "is_unanswered INTEGER",
    ],
  },
  {
    table: "contacts",
    columns: [
      "muted INTEGER NOT NULL DEFAULT 0",
      "zero_trust INTEGER NOT NULL DEFAULT 0",
      "status TEXT",
      "muted_until INTEGER",
      "blocked INTEGER NOT NULL DEFAULT 0",
      "archived INTEGER NOT NULL DEFAULT 0",
      "profile TEXT NOT NULL DEFAULT 'personal'",
      "pinned INTEGER NOT NULL DEFAULT 0",
      "hidden INTEGER NOT NULL DEFAULT 0",
      "last_seen_at INTEGER",
      "online INTEGER NOT NULL DEFAULT 0",
      "pending INTEGER NOT NULL DEFAULT 0",
      "relay_onion TEXT",
      "caps TEXT",
      "nickname TEXT",
      "proven_signing_key TEXT",
    ],
  },
  {
    table: "messages",
    columns: [
      "type TEXT",
      "media_uri TEXT",
      "reply_to_id TEXT",
      "reactions TEXT",
      "starred INTEGER NOT NULL DEFAULT 0",
      "deleted INTEGER NOT NULL DEFAULT 0",
      "pinned INTEGER NOT NULL DEFAULT 0",
      "expires_at INTEGER",
      "attachments TEXT",
      "sender_id TEXT",
      "sent_at INTEGER",
      "unread INTEGER NOT NULL DEFAULT 0",
      "lifetime_ms INTEGER",
      "written_at INTEGER",
    ],
  },
  { table: "polls", columns: ["my_vote INTEGER", "my_nonce TEXT"] },
  { table: "text_gaps", columns: ["named_at INTEGER"] },
  { table: "scheduled_messages", columns: ["unanswered INTEGER NOT NULL DEFAULT 0"] },
  {
    table: "chat_state",
    // the second: 1 where nobody has chosen the first yet
    columns: ["ephemeral_timer INTEGER NOT NULL DEFAULT 0", "timer_unset INTEGER"],
  },
  { table: "ratchet_sessions", columns: ["read_at INTEGER", "heard_at INTEGER"] },
  { table: "former_sessions", columns: ["read_at INTEGER", "heard_at INTEGER"] },
  {
    table: "outbox",
    columns: [
      "next_attempt_at INTEGER NOT NULL DEFAULT 0",
      "bubble_id TEXT",
      "payload_id TEXT",
      "holds_others INTEGER NOT NULL DEFAULT 1",
      "failing_since INTEGER",
    ],
  },
];

const ALL_COLUMNS = `
SELECT tables.name || '.' || columns.name AS place
FROM sqlite_master AS tables, pragma_table_info(tables.name) AS columns WHERE tables.type = 'table'`;

/** Answers how many were missing. */
async function addColumns(db: SqliteConnection, wanted: readonly Columns[]): Promise<number> {
  // Read anew at each call, since the step before may have added columns.
  const rows = await db.all<{ place: string }>(ALL_COLUMNS);
  const present = new Set(rows.map(({ place }) => place));
  // For `messages`, "pinned INTEGER NOT NULL DEFAULT 0" is looked up as "messages.pinned" and, if
  // absent, becomes "ALTER TABLE messages ADD COLUMN pinned INTEGER NOT NULL DEFAULT 0". The
  // lookup is case-sensitive, although SQLite's column names are not, so a name has to be spelled
  // as it was created.
  const missing = wanted.flatMap(({ table, columns }) =>
    columns
      .filter((column) => !present.has(`${table}.${column.split(" ")[0]}`))
      .map((column) => `ALTER TABLE ${table} ADD COLUMN ${column}`),
  );
  // One statement for each column, because SQLite adds a single column per ALTER TABLE. It knows
  // no IF NOT EXISTS for them either, which is why the error for a duplicate is caught below and
  // any other goes on to the caller.
  for (const addColumn of missing) {
    try {
      await db.execute(addColumn);
    } catch (error) {
      // Another connection of this process was faster.
      if (!messageOf(error).includes("duplicate column name")) throw error;
    }
  }
  // Counts what was missing when the list was read, including columns that another connection then
  // added first. The caller does its repairs in that case too.
  return missing.length;
}

/** Where an older version noted departures, without the owner. */
async function takeOverLeftGroups(db: SqliteConnection): Promise<void> {
  const tables = "SELECT name FROM sqlite_master WHERE type = 'table' AND name = 'left_groups'";
  // The old table is itself the sign that there is something to take over. Once it has been
  // dropped, later openings end here.
  if (!(await db.first(tables))) return;
  // The copy has to come before the drop. OR IGNORE passes over a group that is already noted
  // under the same key.
  await db.execute(`
    INSERT OR IGNORE INTO departures (group_id, owner_id, own_count)
      SELECT group_id, '', own_count FROM left_groups;
    DROP TABLE left_groups;
  `);
}

/** Of groups that were saved before it was noted, or came with a backup. */
async function noteFirstMembers(db: SqliteConnection): Promise<void> {
  // `json_each` makes one row of each array element: a group g with members ["a","b"] gives (g, a,
  // now) and (g, b, now). It would fail on malformed JSON and stop the opening, so such a text
  // counts as an empty list. A group with even one noted member is left out entirely, hence
  // members who join later aren't added here. The time is that of this run, and OR IGNORE covers a
  // member who is listed twice.
  await db.run(
    `INSERT OR IGNORE INTO group_members (group_id, orvel_id, known_since)
     SELECT groups.id, member.value, ?
     FROM groups, json_each(CASE WHEN json_valid(members) THEN members ELSE '[]' END) AS member
     WHERE groups.id NOT IN (SELECT group_id FROM group_members)`,
    [Date.now()],
  );
}

async function bringUpToDate(db: SqliteConnection): Promise<void> {
  // First, because all that follows alters or reads these tables. A table that exists already
  // stays as it is, so a column that is added only to its CREATE statement never reaches an older
  // database. For the same reason an index in this text may name only columns that every older
  // database has.
  await db.execute(TABLES);
  const stored = await db.first<{ user_version: number }>("PRAGMA user_version");
  // SQLite reports 0 for a new database, which therefore goes through all steps. They do no harm
  // there: the first empties an empty table, and the others find their columns present.
  const version = stored?.user_version ?? 0;
  for (const step of STEPS) {
    // With 12 stored, only steps 13 and 14 run. The list has to stay in ascending order, since the
    // number is written after each step.
    if (step.version <= version) continue;
    if (step.sql) await db.execute(step.sql);
    if (step.add) await addColumns(db, [step.add]);
    await db.execute(`PRAGMA user_version = ${step.version}`);
  }
  // Also true for a new database, because `TABLES` lacks some of these columns, such as
  // `messages.pinned`. At the next opening nothing is missing, and the repair is skipped.
  if ((await addColumns(db, LATER_COLUMNS)) > 0) {
    await db.execute(STOP_FOLLOWING_MEDIA); // the rows are written anew, and keep their media
    await mendMalformedRows(db, TABLE_NAMES); // another version wrote them
  }
  // Not earlier: SQLite refuses an index on a column that doesn't exist, and `unread`, `pinned`
  // and `payload_id` come only with `LATER_COLUMNS`. The partial ones serve a query only if its
  // own WHERE implies their condition.
  await db.execute(LATER_INDEXES);
  await db.execute(DROP_UNUSED_PAYLOADS);
  // From here on the calls are made at each opening, whether or not the schema changed, so they
  // have to cope with a database that is already up to date.
  await followNewestMessages(db);
  await mendImpossibleTimes(db);
  await takeOverUnreadCounts(db);
  await takeOverLeftGroups(db);
  await noteFirstMembers(db);
}

/** Brings an open database to the present schema. Changes nothing where it is present already. */
export async function initSchema(db: SqliteConnection): Promise<void> {
  // Outside the transaction, because SQLite can't switch to or from WAL within one. A failure
  // other than a key mismatch is passed over, and the database goes on in the journal mode that it
  // has.
  await db.execute("PRAGMA journal_mode = DELETE").catch((error: unknown) => {
    if (isKeyMismatch(error)) throw error; // later reads of this connection don't tell any more
  });
  // Holds for this connection only and isn't stored in the file. Within a transaction SQLite would
  // ignore it without an error, so it has to stand before the next line.
  await db.execute("PRAGMA foreign_keys = ON");
  // Table changes and `user_version` take part in SQLite's transactions, so tables, columns and
  // version number change together.
  await inTransaction(db, () => bringUpToDate(db));
}
