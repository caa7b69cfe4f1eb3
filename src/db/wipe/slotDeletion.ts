import { deleteMirror } from "@/crypto/prekeyMirror";
import { vault } from "@/crypto/vault";
import { ss } from "@/utils/secureStore";
import { deleteDatabaseFiles } from "../connection/databaseFile";
import { forgetDbKey } from "../connection/keys";
import { forgetProfile } from "../perProfile";
import {
  databaseFileOf,
  dbEncKeySlot,
  itemOfSlot,
  secretKeySlot,
  signSecretKeySlot,
  slotItem,
} from "../slots";
import { readProfileIds } from "./profileIds";
import { Steps } from "./steps";

/** What can open the profile's data. Without it the rest is noise. */
export const deleteSlotKeys = (steps: Steps, slot: string): Promise<void> =>
  steps.all(
    () => vault.destroyProfile(slot),
    async () => {
      forgetDbKey(slot);
      await ss.delete(dbEncKeySlot(slot));
    },
    () => ss.delete(secretKeySlot(slot)),
    () => ss.delete(signSecretKeySlot(slot)),
  );

/** Items that belong to the identity itself. */
export const identityItems = (slot: string, ownId: string): string[] => [
  slotItem(slot, `self.ratchet.${ownId}`),
  `orvel.pbh.${ownId}`,
  `orvel.did.v1.${ownId}`,
];

/** Deletes all that one profile has, its database included. */
export async function deleteSlot(steps: Steps, slot: string): Promise<void> {
  forgetProfile(slot);
  const { ownId } = (await steps.run(() => readProfileIds(slot))) ?? { ownId: null };
  await deleteSlotKeys(steps, slot);
  await steps.run(() => deleteMirror(slot));
  await steps.deleteItems([
    ...["displayName", "avatarColor", "avatarImage", "profileStatus"].map((name) =>
      slotItem(slot, name),
    ),
    `orvel.published.${slot}`,
    `orvel.notifyKeys.${slot}`,
    ...["homeRelay", "deviceId", "mailboxRoot.lastEpoch"].map((name) => itemOfSlot(name, slot)),
    ...(ownId ? identityItems(slot, ownId) : []),
  ]);
  await steps.run(() => deleteDatabaseFiles(databaseFileOf(slot)));
}

/** Never fails. Whoever deletes the active slot restarts the database before using it again. */
export const deleteIdentitySlot = (slot: string): Promise<void> => deleteSlot(new Steps(), slot);
