import { deleteAllChannels } from "@/crypto/publicChannelStore";
import { files } from "@/platform/files";
import {
  forgetIdItems,
  ID_ITEMS_LIST,
  removeAllIdItems,
  slotsWithIdItems,
} from "@/platform/secureStore/idItems";
import { readStoredList } from "@/platform/secureStore/storedList";
import { interruptAll } from "@/platform/time/interruption";
import { withTimeLimit } from "@/platform/time/timeLimit";
import { giveUpAfter } from "@/platform/time/timers";
import { hook } from "@/runtime/hook";
import { clearNotifyShare, disableUnifiedPush } from "@/runtime/services";
import { inTurn, locksInUse } from "@/utils/inTurn";
import { isItemName } from "@/utils/itemName";
import { isText } from "@/utils/json";
import { locks } from "@/utils/locks";
import { deleteItems } from "@/utils/secureStore";
import { ACTIVE_SLOT_ITEM, getActiveDbSlot, SLOTS_TO_ERASE } from "@/utils/slots";
import { databaseFolder } from "./connection/databaseFile";
import { closeActiveDatabase, shutDb } from "./core";
import { resetDecoyCache } from "./decoyData";
import { forgetLastOpened } from "./decoyData/lastOpened";
import { dropWipeMark, markWipe, nameInMark, readWipeMark } from "./wipe/mark";
import { listOlderItems, searchAlone } from "./wipe/olderItems";
import { deleteIdItems, deleteSlotItems, slotsWithDatabase } from "./wipe/slotDeletion";
import { runAll, runTwice, succeeds } from "./wipe/steps";

export { listOlderItems } from "./wipe/olderItems";
export { deleteIdentitySlot, slotsWithDatabase } from "./wipe/slotDeletion";

/** Of things that may hang while everything else is to go. */
const LIMIT_MS = 3_000;

const ITEMS = [
  // the lock and the decoy
  "orvel.panic.v1",
  "orvel.preferences.v1",
  "orvel.polls.v1",
  "orvel.duress.decoy.v1",
  "orvel.pin.hash",
  "orvel.pin.salt.v2",
  "orvel.pin.len.v1",
  "orvel.lock.attempts.v1",
  "orvel.pin.v1",
  "orvel.lockSettings",
  // the device
  "orvel.pushToken",
  "orvel.pushToken.confirmed",
  "orvel.apnsToken",
  "orvel.apnsToken.confirmed",
  "orvel.voipToken",
  "orvel.voipToken.sent",
  "orvel.linked_devices.json",
  "orvel.backup.lastAt",
  "orvel.secdiag.v1",
  "orvel.profiles.v1",
  "orvel.reg.cooldown.v1",
  "orvel.relayClock.v1",
  "orvel.notifiedCalls.v1",
  "orvel.camera.v1",
  "lastDailySummary",
  "orvel.mailboxRoot.self",
  "orvel.mailboxRoot.untold",
  "orvel.mailboxRoot.lastEpoch",
  "orvel.deliveryToken.self",
  "orvel.distribution.v1",
  "__orvel_search_recents__",
  // of earlier versions
  "orvel.scheduled.v1",
  "orvel.identity.v1",
  "orvel.prekeys.v1",
];

/** These go when all other items have gone: another try needs what they tell. */
const SLOTS_LIST = "orvel.slotsList";
const LISTS = [SLOTS_LIST, SLOTS_TO_ERASE, ACTIVE_SLOT_ITEM, ID_ITEMS_LIST];

const FOLDERS = ["media", "avatars", "scheduledposts", "channelposts", "channel_avatars"];

/** The stores that have items of these in memory. */
export const resetPreferences = hook<() => Promise<void>>(async () => {});
export const resetChannels = hook<() => Promise<void>>(async () => {});
export const resetSecurityDiagnostics = hook<() => Promise<void>>(async () => {});

async function deleteCache(): Promise<void> {
  const names = await files.list(files.cacheDirectory);
  await Promise.all(names.map((name) => files.remove(files.cacheDirectory + name)));
}

/** Also those whose database is gone, or can't be seen. */
async function listedSlots(): Promise<string[]> {
  const lists = await Promise.all([
    readStoredList(SLOTS_LIST, isText),
    readStoredList(SLOTS_TO_ERASE, isText),
    slotsWithIdItems(),
  ]);
  return [...new Set(lists.flat())].filter(isItemName);
}

const deleteItemsOf = (slots: readonly string[]): Promise<void> =>
  runAll(slots.map((slot) => () => deleteSlotItems(slot)));

async function deleteListedSlots(others: readonly string[]): Promise<void> {
  await deleteItemsOf((await listedSlots()).filter((slot) => !others.includes(slot)));
}

async function deleteAllItems(slots: readonly string[]): Promise<void> {
  await runAll([
    ...slots.map((slot) => () => deleteSlotItems(slot)),
    () => deleteListedSlots(slots),
    () => removeAllIdItems(deleteIdItems),
    deleteAllChannels,
    resetChannels,
    resetPreferences,
    resetSecurityDiagnostics,
    () => deleteItems(ITEMS),
  ]);
  await deleteItems(LISTS);
}

const deleteEverything = (slots: readonly string[]): Promise<void> =>
  runAll([
    () => deleteAllItems(slots),
    () => files.remove(databaseFolder()),
    ...FOLDERS.map((name) => () => files.remove(`${files.documentDirectory}${name}/`)),
    forgetLastOpened,
    deleteCache,
  ]);

const tryFor = <T>(work: () => Promise<T>): Promise<T | null> =>
  withTimeLimit(LIMIT_MS, "given up", work).catch(() => null);

/**
 * Fails when something is left. Then the mark stays. `late` is what goes on beside the wipe, such as
 * calls of the storage that were given up: what it writes may land after its deletion.
 */
async function wipe(
  marked: readonly string[],
  late: readonly Promise<unknown>[] = [],
): Promise<void> {
  const stored = (await tryFor(slotsWithDatabase)) ?? [];
  const slots = [...new Set(["self", ...marked.filter(isItemName), ...stored])];
  resetDecoyCache();
  const push = Promise.all([tryFor(disableUnifiedPush), tryFor(clearNotifyShare)]);
  await Promise.all([
    tryFor(() => nameInMark(slots)),
    tryFor(() => listOlderItems(slots, searchAlone)),
  ]);
  await runTwice(() => deleteEverything(slots));
  if (late.length > 0) {
    await withTimeLimit(LIMIT_MS, "the storage hangs", () => Promise.allSettled(late));
    await deleteEverything(slots);
  }
  forgetIdItems();
  await push;
  await dropWipeMark();
}

/**
 * A wipe looks for what there is before it deletes, in databases and folders that may hang. The keys
 * wait no longer than this: without them the rest is noise.
 */
const KEYS_LIMIT_MS = 500;

async function withKeysGoneSoon<T>(slot: string, work: () => Promise<T>): Promise<T> {
  const others = listedSlots().then(
    (slots) => slots.filter((one) => one !== slot),
    () => [],
  );
  let deletion: Promise<unknown> | undefined;
  const callOff = giveUpAfter(KEYS_LIMIT_MS, () => {
    const deletions = [deleteItemsOf([slot]), others.then(deleteItemsOf), deleteItems(ITEMS)];
    deletion = Promise.allSettled(deletions);
  });
  try {
    return await work();
  } finally {
    callOff();
    await deletion; // or it would take the keys of the next profile
  }
}

/**
 * What makes, deletes or changes a profile goes on after an interruption, as deletions do: it would
 * take the keys of the next profile, or leave something of its own.
 */
const endOfProfileChanges = (): Promise<unknown>[] =>
  [locks.profileSwitch, locks.newProfile]
    .filter((lock) => locksInUse().includes(lock))
    .map((lock) => inTurn(lock, async () => {}));

/** From now on the next start wipes, whatever happens before that. Never fails. */
export const beginWipe = (): Promise<void> => markWipe(getActiveDbSlot());

/** Leaves the active profile: its connections end, and nothing begins new work for it. */
export const leaveProfile = hook<() => void>(() => {});

/** Whether the last wipe has left nothing. Null: nobody has looked for one that was cut off. */
let isGone: Promise<boolean> | null = null;

/**
 * Deletes everything that the profiles of this phone have. Work that was begun for them ends first,
 * so that nothing comes back. False: something is left. Then no database opens, and the next start
 * tries again. Only the identity store calls this, as a part of its `reset`.
 */
export const wipeDatabase = (): Promise<boolean> =>
  inTurn(locks.wipe, async () => {
    isGone = Promise.resolve(true); // an opening that is under way must not wait for this very wipe
    leaveProfile();
    shutDb();
    const slot = getActiveDbSlot();
    return withKeysGoneSoon(slot, async () => {
      await markWipe(slot);
      const givenUp = await interruptAll();
      const late = [...givenUp, ...endOfProfileChanges()];
      await tryFor(closeActiveDatabase);
      isGone = succeeds(wipe([slot], late));
      return isGone;
    });
  });

const finish = (): Promise<boolean> =>
  inTurn(locks.wipe, async () => {
    const marked = await readWipeMark();
    return marked === null || succeeds(wipe(marked));
  });

function lookForWipe(): Promise<boolean> {
  const looking = isGone ?? finish();
  isGone = looking;
  looking.catch(() => {
    if (isGone === looking) isGone = null;
  });
  return looking;
}

/**
 * Completes a wipe that was cut off or has left something, before anything else is read or made.
 * False: something is left again. Fails when it can't be told whether there was a wipe.
 */
export async function finishInterruptedWipe(): Promise<boolean> {
  const last = isGone;
  const isLeft = (await last?.catch(() => false)) === false;
  if (isLeft && isGone === last) isGone = null;
  return lookForWipe();
}

/** For the database. It doesn't try again: a new identity may have its keys already. */
export async function needFinishedWipe(): Promise<void> {
  if (!(await lookForWipe())) throw new Error("the profiles of before aren't deleted yet");
}
