/*
 * Takes one profile off the phone: its keys, its prekeys, the items that bear its slot or its id,
 * and its database files. `deleteSlot` sets the order. It reads the id first, then deletes the
 * keys, then the prekeys, whose names must be worked out from stored ids, and the database files
 * last. One `Steps` goes through all of it.
 */
import { vault } from "@/crypto/vault";
import { parseList } from "@/utils/json";
import { ss } from "@/utils/secureStore";
import { deleteDatabaseFiles } from "./databaseFile";
import { forgetDbKey } from "./keys";
import { readProfileIds } from "./profileIds";
import { databaseFileOf, dbEncKeySlot, secretKeySlot, signSecretKeySlot, slotItem } from "./slots";
import { Steps } from "./steps";

/** One-time prekeys 1 to 100 came with signed prekey 1, and so on. */
const ONE_TIME_PREKEYS_A_SET = 100;
const isId = (value: unknown): value is number => Number.isSafeInteger(value);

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

async function deletePrekeyMirror(steps: Steps, slot: string): Promise<void> {
  // Ids [101,102] with newest id 3: both lie in set 2, as 101 / 100 is rounded up. So `opkSecret`
  // goes for 101 and 102, and `spkSecret` for 101, 102, 2 and 3.
  const item = (name: string) => slotItem(slot, name);
  await steps.run(async () => {
    const oneTimeIds = parseList(await ss.get(item("opkIds.json")), isId) ?? [];
    const newestId = Number(await ss.get(item("spk.keyId")));
    const setIds = oneTimeIds.map((id) => Math.ceil(id / ONE_TIME_PREKEYS_A_SET));
    const signedIds = new Set([...oneTimeIds, ...setIds, newestId]);
    await steps.deleteItems([
      ...oneTimeIds.map((id) => item(`opkSecret.${id}`)),
      ...[...signedIds].map((id) => item(`spkSecret.${id}`)),
    ]);
  });
  // After the step above, which reads two of these to learn the names.
  await steps.deleteItems(["opkIds.json", "spkSecret.b64", "spk.keyId"].map(item));
}

/** Items that belong to the identity itself. */
export const identityItems = (slot: string, ownId: string): string[] => [
  slotItem(slot, `self.ratchet.${ownId}`),
  `orvel.pbh.${ownId}`,
  `orvel.did.v1.${ownId}`,
];

/** Deletes all that one profile has, its database included. */
export async function deleteSlot(steps: Steps, slot: string): Promise<void> {
  // Read before anything is deleted. Without an id, the items named after it are left out below.
  const { ownId } = (await steps.run(() => readProfileIds(slot))) ?? { ownId: null };
  await deleteSlotKeys(steps, slot);
  await deletePrekeyMirror(steps, slot);
  // "self" has no suffix: `orvel.deviceId`, but `orvel.deviceId.slot_2`.
  const last = slot === "self" ? "" : `.${slot}`;
  await steps.deleteItems([
    ...["displayName", "avatarColor", "avatarImage", "profileStatus"].map((name) =>
      slotItem(slot, name),
    ),
    `orvel.published.${slot}`,
    `orvel.notifyKeys.${slot}`,
    `orvel.homeRelay${last}`,
    `orvel.deviceId${last}`,
    `orvel.mailboxRoot.lastEpoch${last}`,
    ...(ownId ? identityItems(slot, ownId) : []),
  ]);
  await steps.run(() => deleteDatabaseFiles(databaseFileOf(slot)));
}

/** Never fails. Whoever deletes the active slot restarts the database before using it again. */
export const deleteIdentitySlot = (slot: string): Promise<void> => deleteSlot(new Steps(), slot);
