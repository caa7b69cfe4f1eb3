import { deleteAllSenderKeysForChannel } from "@/crypto/channelKeyStore";
import { deleteAllChannels } from "@/crypto/publicChannelStore";
import { files } from "@/platform/files";
import { hook } from "@/runtime/hook";
import { clearNotifyShare, disableUnifiedPush } from "@/runtime/services";
import { inTurn } from "@/utils/inTurn";
import { interruptAll } from "@/utils/interruption";
import { isText, parseList } from "@/utils/json";
import { locks } from "@/utils/locks";
import { ss } from "@/utils/secureStore";
import { databaseFolder } from "./connection/databaseFile";
import { closeActiveDatabase, shutDb } from "./core";
import { resetDecoyCache } from "./decoyData";
import { getActiveDbSlot, slotOfDatabaseFile } from "./slots";
import { dropWipeMark, NO_IDS, readWipeMark, type WipeIds, writeWipeMark } from "./wipe/mark";
import { addProfileIds, readProfileIds } from "./wipe/profileIds";
import { deleteSlot, deleteSlotKeys, identityItems } from "./wipe/slotDeletion";
import { Steps } from "./wipe/steps";

export { deleteIdentitySlot } from "./wipe/slotDeletion";

const LOCK_AND_DURESS_ITEMS = [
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
];

const DEVICE_ITEMS = [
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
  "lastDailySummary",
  "orvel.mailboxRoot.self",
  "orvel.mailboxRoot.lastEpoch",
  "orvel.deliveryToken.self",
  "orvel.distribution.v1",
  "__orvel_search_recents__",
  // of earlier versions
  "orvel.scheduled.v1",
  "orvel.identity.v1",
  "orvel.prekeys.v1",
];

const PEER_ITEMS = ["orvel.mailboxRoot.peer.", "orvel.deliveryToken.peer.", "orvel.wallpaper."];

const FOLDERS = ["media", "avatars", "scheduledposts", "channelposts", "channel_avatars"];

/** The stores that have items of these in memory. */
export const resetPreferences = hook<() => Promise<void>>(async () => {});
export const resetSecurityDiagnostics = hook<() => Promise<void>>(async () => {});

async function deleteLockAndDuress(steps: Steps): Promise<void> {
  resetDecoyCache();
  await steps.run(resetPreferences);
  await steps.deleteItems(LOCK_AND_DURESS_ITEMS);
}

async function deleteCache(): Promise<void> {
  const names = await files.list(files.cacheDirectory);
  await Promise.all(names.map((name) => files.remove(files.cacheDirectory + name)));
}

/** A download that ends now can get in the way once. */
const removeFolder = (uri: string): Promise<void> =>
  files.remove(uri).catch(() => files.remove(uri));

interface GlobalIds {
  peerIds?: readonly string[];
  groupIds?: readonly string[];
  orvelId?: string;
}

async function deleteGlobalState(steps: Steps, ids: GlobalIds): Promise<void> {
  const { peerIds = [], groupIds = [], orvelId } = ids;
  await steps.run(resetSecurityDiagnostics);
  await steps.deleteItems([
    ...DEVICE_ITEMS,
    ...peerIds.flatMap((id) => PEER_ITEMS.map((start) => start + id)),
    ...(orvelId ? identityItems("self", orvelId) : []),
  ]);
  await steps.all(
    ...groupIds.map((id) => () => deleteAllSenderKeysForChannel(id)),
    deleteAllChannels,
    ...FOLDERS.map((name) => () => removeFolder(`${files.documentDirectory}${name}/`)),
    deleteCache,
  );
}

/** What all profiles share: device-wide items, channels, media, and the items of the given ids. */
export const purgeGlobalAppState = (ids: GlobalIds = {}): Promise<void> =>
  deleteGlobalState(new Steps(), ids);

/** Every slot that is listed or has a database. */
async function findSlots(steps: Steps): Promise<string[]> {
  const listed = await steps.run(async () => parseList(await ss.get("orvel.slotsList"), isText));
  const names = await steps.run(() => files.list(databaseFolder()));
  const stored = (names ?? []).map(slotOfDatabaseFile).filter(isText);
  return [...new Set(["self", getActiveDbSlot(), ...(listed ?? []), ...stored])];
}

async function collectIds(steps: Steps, slots: readonly string[], known: WipeIds) {
  const profiles = await Promise.all(slots.map((slot) => steps.run(() => readProfileIds(slot))));
  return profiles.reduce<WipeIds>(
    (ids, profile, i) => (profile ? addProfileIds(ids, slots[i] ?? "", profile) : ids),
    known,
  );
}

async function wipe(known: WipeIds, isRunning: boolean): Promise<unknown[]> {
  const steps = new Steps();
  await steps.run(() => writeWipeMark(known));
  const slots = await findSlots(steps);
  const ids = await collectIds(steps, slots, known);
  await steps.run(() => writeWipeMark(ids));

  await Promise.all(slots.map((slot) => deleteSlotKeys(steps, slot)));
  if (isRunning) await steps.run(closeActiveDatabase);
  await steps.all(disableUnifiedPush, clearNotifyShare);
  await Promise.all(slots.map((slot) => deleteSlot(steps, slot)));
  const owned = Object.entries(ids.ownIds).flatMap(([slot, id]) => identityItems(slot, id));
  await steps.deleteItems(["orvel.slotsList", "orvel.activeSlotId", ...owned]);
  await deleteLockAndDuress(steps);
  await deleteGlobalState(steps, ids);

  if (steps.failures.length === 0) await steps.run(dropWipeMark);
  return steps.failures;
}

let interrupted: Promise<void> | null = null;

/** Leaves the active profile: its connections end, and nothing begins new work for it. */
export const leaveProfile = hook<() => void>(() => {});

/**
 * Deletes everything that the profiles of this phone have. Work that was begun for them ends first,
 * so that nothing comes back. Then every step runs whatever fails before it; failures are reported
 * at the end, and the next start tries again. Callers go on to reset the identity store in any case.
 */
export const wipeDatabase = (): Promise<void> =>
  inTurn(locks.wipe, async () => {
    interrupted = Promise.resolve(); // opening the database must not wait for this very wipe
    leaveProfile();
    shutDb();
    void writeWipeMark(NO_IDS).catch(() => {}); // first of all, since the system may end the app now
    await interruptAll();
    const failures = await wipe(NO_IDS, true);
    if (failures.length > 0) {
      throw new AggregateError(failures, `the wipe left something behind (${failures.length})`);
    }
  });

/** At start, before anything else is read: completes a wipe that was cut off. */
export function finishInterruptedWipe(): Promise<void> {
  interrupted ??= (async () => {
    const known = await readWipeMark();
    if (known) await wipe(known, false);
  })();
  interrupted.catch(() => {
    interrupted = null;
  });
  return interrupted;
}
