import { recallRelayTime } from "@/net/relayClock";
import type { SqliteConnection } from "@/platform/sqlite/types";
import { pause } from "@/platform/time/pause";
import { hook } from "@/runtime/hook";
import {
  endEarlierWork,
  guardActivation,
  guardMode,
  guardProfile,
  ProfileChangedError,
} from "@/runtime/profileGuard";
import { toHex } from "@/utils/encoding";
import { inTurn } from "@/utils/inTurn";
import { locks } from "@/utils/locks";
import { messageOf } from "@/utils/messageOf";
import {
  databaseFileOf,
  getActiveDbSlot,
  markActiveSlot,
  secretKeySlot,
  signSecretKeySlot,
} from "@/utils/slots";
import { closeQuietly, migratePlaintextIfNeeded, openWithKey } from "./connection/databaseFile";
import {
  DbInitExhaustedError,
  DbKeyMismatchError,
  isDamaged,
  isKeyMismatch,
  isNativeNotReady,
  isRecoverable,
} from "./connection/errors";
import { allowDbKeys, forgetDbKey, getDbKey, needDbKeys, refuseDbKeys } from "./connection/keys";
import { slotInUse } from "./connection/slotInUse";
import { deleteSomeRows, type RunStep, wipeMediaFiles } from "./messages/deletion";
import { prepareMediaUses } from "./messages/mediaUses";
import { initSchema } from "./schema";

/** The connection to the active profile's database, and the queue that all work on it goes through. */

export {
  activeSince,
  guardProfile,
  ProfileChangedError,
  tryForProfile,
} from "@/runtime/profileGuard";
export {
  getActiveDbSlot,
  itemOfSlot,
  slotItem,
} from "@/utils/slots";
export { DbKeyMismatchError } from "./connection/errors";
export { forgetDbKey, getDbKey } from "./connection/keys";

export const getSecretKeySlot = (slot = getActiveDbSlot()): string => secretKeySlot(slot);
export const getSignSecretKeySlot = (slot = getActiveDbSlot()): string => signSecretKeySlot(slot);

const MAX_OPEN_ATTEMPTS = 16;
const OPEN_RETRY_MS = 100;
const MAX_OPEN_RETRY_MS = 500;
const MAX_TRIES = 4;
const RETRY_MS = 80;
const CLOSING_CHECK_MS = 10;

/** Finishes a wipe that was cut off, and fails while something is left. Nothing is opened before. */
export const finishInterruptedWipeFirst = hook<() => Promise<void>>(async () => {});

interface Signal {
  released: Promise<void>;
  release(): void;
}

function newSignal(): Signal {
  let release = () => {};
  const released = new Promise<void>((resolve) => {
    release = resolve;
  });
  return { released, release };
}

let connection: Promise<SqliteConnection> | null = null;
let fatalError: DbKeyMismatchError | null = null;
/** The connection that is being closed. */
let closing: Promise<SqliteConnection> | null = null;
let ready = newSignal();
let lastCall: Promise<unknown> = Promise.resolve();

async function openOnce(slot: string): Promise<SqliteConnection> {
  const fileName = databaseFileOf(slot);
  const keyHex = toHex(await getDbKey(slot));
  await migratePlaintextIfNeeded(fileName, keyHex);
  const db = await openWithKey(fileName, keyHex);
  try {
    await initSchema(db);
    return db;
  } catch (error) {
    await closeQuietly(db);
    throw error;
  }
}

async function openAndInit(slot: string): Promise<SqliteConnection> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await openOnce(slot);
    } catch (error) {
      if (!isNativeNotReady(error)) throw error;
      if (attempt === MAX_OPEN_ATTEMPTS) throw new DbInitExhaustedError(messageOf(error));
      await pause(Math.min(OPEN_RETRY_MS * attempt, MAX_OPEN_RETRY_MS));
    }
  }
}

/** The rest goes as time passes: see `deleteExpiredMessages`. */
async function deleteFirst(db: SqliteConnection): Promise<void> {
  await deleteSomeRows(db);
  await wipeMediaFiles((step) => step(db));
}

async function openReadyToUse(slot: string): Promise<SqliteConnection> {
  if (slot !== getActiveDbSlot()) throw new ProfileChangedError(); // nobody waits for it any more
  const db = await openAndInit(slot);
  try {
    await prepareMediaUses(db);
    await recallRelayTime().catch(() => {}); // a clock that is days ahead takes nothing with it
    await deleteFirst(db).catch(() => {}); // a full disk must not lock the user out
    return db;
  } catch (error) {
    await closeQuietly(db);
    throw error;
  }
}

async function openSlot(
  slot: string,
  open: (slot: string) => Promise<SqliteConnection>,
): Promise<SqliteConnection> {
  needDbKeys(); // or a wipe that waits for the caller would wait for itself
  await finishInterruptedWipeFirst();
  try {
    return await inTurn(locks.openingOf(slot), () => open(slot));
  } catch (error) {
    if (isKeyMismatch(error)) throw new DbKeyMismatchError("open rejected the key");
    if (isDamaged(error)) throw new DbKeyMismatchError("the file is damaged");
    throw error;
  }
}

async function openActive(): Promise<SqliteConnection> {
  try {
    return await openSlot(getActiveDbSlot(), openReadyToUse);
  } catch (error) {
    // A first profile that doesn't open locks nothing while another one is in use.
    if (error instanceof DbKeyMismatchError) {
      setActiveDbSlot(await slotInUse().catch(getActiveDbSlot));
    }
    throw error;
  }
}

async function connect(): Promise<SqliteConnection> {
  if (fatalError) throw fatalError;
  while (closing) await pause(CLOSING_CHECK_MS);
  if (connection) return connection;
  const opening = openActive();
  connection = opening;
  opening.catch((error: unknown) => {
    if (connection !== opening) return; // replaced meanwhile
    connection = null;
    if (error instanceof DbKeyMismatchError) fatalError = error; // all else may pass
  });
  return opening;
}

async function dropConnection(): Promise<void> {
  const dropped = connection;
  connection = null;
  await closeQuietly((await dropped?.catch(() => null)) ?? null);
}

async function runWithRetries<T>(
  work: (db: SqliteConnection) => Promise<T>,
  checkProfile: () => void,
): Promise<T> {
  for (let attempt = 1; ; attempt++) {
    try {
      checkProfile();
      const db = await connect();
      checkProfile(); // or the work would seal under the next profile's key
      const result = await work(db);
      checkProfile();
      return result;
    } catch (error) {
      checkProfile(); // the connection may be another profile's by now
      const final = error instanceof DbInitExhaustedError || attempt === MAX_TRIES;
      if (final || !isRecoverable(error)) throw error;
      await dropConnection();
      await pause(RETRY_MS * attempt);
    }
  }
}

function enqueue<T>(
  work: (db: SqliteConnection) => Promise<T>,
  checkProfile: () => void,
): Promise<T> {
  const result = lastCall.then(() => runWithRetries(work, checkProfile));
  lastCall = result.catch(() => {});
  return result;
}

/**
 * The one way to the database, closed in duress mode. Calls run one after another. The work may be
 * repeated after a failure that a new connection can cure, and must not call `withDb` itself.
 */
export const withDb = <T>(work: (db: SqliteConnection) => T | Promise<T>): Promise<T> =>
  enqueue(async (db) => work(db), guardProfile());

/**
 * Also what is left of cleared chats, and the files of both. Others get at the database in between.
 * Goes on in duress mode, and so gives nothing back.
 */
export async function deleteExpiredMessages(): Promise<void> {
  const checkProfile = guardActivation();
  const run: RunStep = (step) => enqueue(step, checkProfile);
  while (await run(deleteSomeRows)) await pause();
  while (await wipeMediaFiles(run)) await pause();
}

/** For a profile that isn't the active one: on a connection of its own. Closed in duress mode too. */
export async function withSlotDb<T>(
  slot: string,
  work: (db: SqliteConnection) => Promise<T>,
): Promise<T> {
  const checkMode = guardMode();
  checkMode();
  const db = await openSlot(slot, openAndInit);
  try {
    checkMode();
    const result = await work(db);
    checkMode();
    return result;
  } finally {
    await closeQuietly(db);
  }
}

/** For a wipe: no work that was begun before goes on, and no database comes back until `restartDb`. */
export function shutDb(): void {
  endEarlierWork();
  refuseDbKeys();
}

function renewReadySignal(): void {
  const before = ready;
  ready = newSignal();
  before.release(); // whoever waits on it goes on to the new one
}

export function warmUpDb(): void {
  const { release } = ready;
  connect().then(release, release);
}

export async function waitForDbReady(): Promise<void> {
  let awaited: Signal;
  do {
    awaited = ready;
    await awaited.released;
  } while (awaited !== ready);
}

/**
 * The storage is locked: its key is another one, or missing. Every call fails with this until the slot
 * changes or the database is restarted.
 */
export const getDbFatalError = (): DbKeyMismatchError | null => fatalError;

/** Forgets the connection without closing it: calls that have it finish on it. */
export function resetDbConnection(): void {
  connection = null;
  closing = null;
  fatalError = null;
}

function reopen(): void {
  endEarlierWork();
  resetDbConnection();
  renewReadySignal();
  warmUpDb();
}

export function setActiveDbSlot(slot: string): void {
  if (slot === getActiveDbSlot()) return;
  markActiveSlot(slot);
  reopen();
}

/**
 * The same, once all work on the database that was asked for before has ended. What is asked for
 * meanwhile fails.
 */
export function switchDbSlot(slot: string): Promise<void> {
  const switched = lastCall.then(async () => {
    await pause(); // whoever waits for the last result goes on first, as part of the old profile
    const before = connection;
    setActiveDbSlot(slot);
    if (before !== connection) void before?.then(closeQuietly, () => {}); // nobody has it any more
  });
  lastCall = switched.catch(() => {});
  return switched;
}

/** Makes the slot the active one, if it isn't, and opens its database anew, with its key as it is stored now. */
export function restartDb(slot = getActiveDbSlot()): void {
  if (slot !== getActiveDbSlot()) markActiveSlot(slot); // else nobody has told which one is in use
  allowDbKeys();
  forgetDbKey(slot);
  reopen();
}

export async function closeActiveDatabase(): Promise<void> {
  const closed = connection;
  if (!closed) return;
  closing = closed;
  try {
    const db = await closed;
    if (connection === closed) connection = null;
    await closeQuietly(db);
  } finally {
    if (closing === closed) closing = null;
  }
}
