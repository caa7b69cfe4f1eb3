import type { Identity } from "@/crypto/identity";
import {
  endRestore,
  guardProfile,
  loadUnfinishedRestore,
  noteItemsLeft,
  type SealedSecrets,
  saveSecrets,
  setSpkCreatedAt,
} from "@/db/local";
import { returnHome } from "@/net/homeRelay";
import { getContactMailboxRoot, setContactMailboxRoot } from "@/net/mailboxId";
import { greetRestored } from "../identity/engineHooks";
import { forgetPublished, saveLook, savePhoto, saveStatus } from "../identity/profileItems";
import type { OwnProfile } from "../identity/state";
import { forgetLastBackup } from "./lastBackup";
import { noteRestored, type RestoredIdentity } from "./restoredIdentity";
import { restoreSettings } from "./settings";

/** What a restore brings back outside the database. It waits there until all of it is stored. */
export interface RestoredItems {
  /** Null where the profile has the identity already. */
  secrets: SealedSecrets | null;
  restored: RestoredIdentity;
  /** Null: it stays as it is. */
  look: Pick<OwnProfile, "displayName" | "avatarColor"> | null;
  profileStatus: string | null;
  /** Undefined: it stays as it is. */
  avatarImage?: string | null;
  preferences: unknown;
  /** By Orvel ID. */
  mailboxRoots: Record<string, string>;
  /** Null: the official one. Undefined: nothing tells. */
  homeRelay?: string | null;
}

/**
 * To be called before the identity of a profile is read or made: the phone may have died in a restore.
 * The secrets come last: without them nothing else shows.
 */
export async function storeRestoredItems(slot: string): Promise<void> {
  const unfinished = await loadUnfinishedRestore();
  if (!unfinished?.items) return;
  const checkProfile = guardProfile(slot);
  const items = JSON.parse(unfinished.items) as RestoredItems;
  const { secrets, look, profileStatus, avatarImage } = items;
  if (look) await saveLook(slot, look.displayName, look.avatarColor);
  if (profileStatus !== null) await saveStatus(slot, profileStatus);
  if (avatarImage !== undefined) await savePhoto(slot, avatarImage);
  for (const [orvelId, root] of Object.entries(items.mailboxRoots)) {
    checkProfile();
    if (!(await getContactMailboxRoot(orvelId))) await setContactMailboxRoot(orvelId, root);
  }
  checkProfile();
  await restoreSettings(items.preferences);
  checkProfile();
  await noteRestored(slot, items.restored, secrets !== null);
  // The prekeys at that relay are those of the phone before: the next login renews them.
  const renewPreKeys = () => setSpkCreatedAt(0);
  await returnHome(items.homeRelay, items.restored.backupAt ?? 0, secrets !== null, renewPreKeys);
  if (secrets) {
    await Promise.allSettled([forgetPublished(slot), forgetLastBackup(slot)]); // they were another's
    await saveSecrets(slot, secrets);
  }
  await noteItemsLeft(null);
}

/**
 * To be called when these couldn't be stored, and the identity is the one that the profile had: its user was
 * told so, and goes on with the name and the settings of before. What is chosen from now on is newer.
 */
export async function keepPresentLook(): Promise<void> {
  const unfinished = await loadUnfinishedRestore();
  if (!unfinished?.items) return;
  const items = JSON.parse(unfinished.items) as RestoredItems;
  const look = { look: null, profileStatus: null, avatarImage: undefined, preferences: null };
  await noteItemsLeft(JSON.stringify({ ...items, ...look } satisfies RestoredItems));
}

/** Tells the contacts that came back how this phone is reached. What fails, the next start repeats. */
export async function greetAfterRestore(identity: Identity): Promise<void> {
  const unfinished = await loadUnfinishedRestore();
  if (!unfinished) return;
  await greetRestored(identity, unfinished.contacts);
  await endRestore(unfinished.contacts);
}
