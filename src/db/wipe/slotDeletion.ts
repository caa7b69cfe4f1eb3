import { deleteSenderKeysIn, isSenderKeyList } from "@/crypto/channelKeyStore";
import { deleteMirror } from "@/crypto/prekeyMirror";
import { vault } from "@/crypto/vault";
import { files } from "@/platform/files";
import { removeIdItemsOf } from "@/platform/secureStore/idItems";
import { withTimeLimit } from "@/platform/time/timeLimit";
import { inTurn } from "@/utils/inTurn";
import { isItemName } from "@/utils/itemName";
import { isText } from "@/utils/json";
import { locks } from "@/utils/locks";
import { toAbsoluteMediaUri } from "@/utils/mediaPaths";
import { deleteItems } from "@/utils/secureStore";
import {
  databaseFileOf,
  dbEncKeySlot,
  itemOfSlot,
  secretKeySlot,
  signSecretKeySlot,
  slotItem,
  slotOfDatabaseFile,
} from "@/utils/slots";
import { databaseFolder, deleteDatabaseFiles } from "../connection/databaseFile";
import { forgetDbKey } from "../connection/keys";
import { removeGroupPicture } from "../groups";
import { groupPicturesOfProfile } from "../messages/otherProfiles";
import { forgetProfile } from "../perProfile";
import { stagedFilesOfProfile } from "../stagedFiles";
import { listOlderItems } from "./olderItems";
import { runAll, runTwice, succeeds } from "./steps";

const VAULT_LIMIT_MS = 5_000;

/** The keys come first: without them the profile's data are noise. */
const itemsOf = (slot: string): string[] => [
  ...[dbEncKeySlot(slot), secretKeySlot(slot), signSecretKeySlot(slot)],
  ...["displayName", "avatarColor", "avatarImage", "profileStatus"].map((name) =>
    slotItem(slot, name),
  ),
  ...["backup.lastAt", "backup.restored"].map((name) => slotItem(slot, name)),
  ...[`orvel.published.${slot}`, `orvel.notifyKeys.${slot}`],
  ...["homeRelay", "deviceId", "mailboxRoot.lastEpoch"].map((name) => itemOfSlot(name, slot)),
];

/** What the profile has in the key store, but for the items that are named after ids. */
export async function deleteSlotItems(slot: string): Promise<void> {
  forgetProfile(slot);
  forgetDbKey(slot);
  await runAll([
    () => withTimeLimit(VAULT_LIMIT_MS, "the vault timed out", () => vault.destroyProfile(slot)),
    () => deleteItems(itemsOf(slot)),
    () => deleteMirror(slot),
  ]);
}

/** Items that are named after ids. */
export const deleteIdItems = (names: readonly string[]): Promise<void> =>
  runAll([
    () => deleteItems(names.filter((name) => !isSenderKeyList(name))),
    ...names.filter(isSenderKeyList).map((list) => () => deleteSenderKeysIn(list)),
  ]);

async function deleteOwnPhoto(slot: string): Promise<void> {
  const folder = `${files.documentDirectory}avatars/`;
  const names = await files.list(folder);
  const photos = names.filter((name) => name.startsWith(`${slot}_avatar.`));
  await Promise.all(photos.map((name) => files.remove(folder + name)));
}

/** Each profile has copies of its own. What can't be read tells of none. */
async function deleteGroupPictures(slot: string): Promise<void> {
  const pictures = await groupPicturesOfProfile(slot).catch(() => []);
  await Promise.all(pictures.map((picture) => removeGroupPicture(toAbsoluteMediaUri(picture))));
}

/** What it was to post later. What can't be read goes at the next start. */
async function deleteStagedFiles(slot: string): Promise<void> {
  const staged = await stagedFilesOfProfile(slot).catch(() => []);
  await Promise.allSettled(staged.map((uri) => files.remove(uri)));
}

/** Every profile that has a database. */
export async function slotsWithDatabase(): Promise<string[]> {
  const names = await files.list(databaseFolder());
  return names.map(slotOfDatabaseFile).filter(isText).filter(isItemName);
}

/** An opening that is under way ends first: its file would stay, and the key that it may have made. */
const deleteDatabase = (slot: string): Promise<void> =>
  inTurn(locks.openingOf(slot), async () => {
    forgetDbKey(slot);
    await runAll([
      () => deleteItems([dbEncKeySlot(slot)]),
      () => deleteDatabaseFiles(databaseFileOf(slot)),
    ]);
  });

/**
 * Deletes all that one profile has, but for what another one needs too. Never fails: the result
 * tells whether everything is gone. Whoever deletes the active slot restarts the database before
 * using it again.
 */
export async function deleteIdentitySlot(slot: string): Promise<boolean> {
  const slots = await slotsWithDatabase().catch(() => [slot]);
  // The database tells of them.
  await Promise.all([listOlderItems(slots), deleteGroupPictures(slot), deleteStagedFiles(slot)]);
  const deleteAll = () =>
    runAll([
      () => deleteSlotItems(slot),
      () => removeIdItemsOf(slot, deleteIdItems),
      () => deleteOwnPhoto(slot),
      () => deleteDatabase(slot),
    ]);
  return succeeds(runTwice(deleteAll));
}
