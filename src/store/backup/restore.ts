import {
  type BackupEnvelope,
  decryptBackup,
  type OpenedBackup,
  WrongPassphraseError,
} from "@/crypto/backup";
import {
  type Identity,
  identityFromStored,
  importIdentity,
  releaseIdentity,
  type StoredIdentity,
} from "@/crypto/identity";
import { vault } from "@/crypto/vault";
import {
  addMissingContacts,
  addMissingGroups,
  addMissingMessages,
  countAtLeaving,
  DbKeyMismatchError,
  getActiveDbSlot,
  loadContacts,
  loadGroups,
  loadIdentity,
  ProfileChangedError,
  saveIdentity,
} from "@/db/local";
import { getContactMailboxRoot, setContactMailboxRoot } from "@/net/mailboxId";
import { translate } from "@/runtime/services";
import type { Contact } from "@/types/contact";
import type { Group } from "@/types/group";
import type { Locale } from "@/types/locale";
import type { Message } from "@/types/message";
import { isRecord, isText } from "@/utils/json";
import { takeTurns } from "@/utils/takeTurns";
import { WordedError } from "@/utils/wordedError";
import { WORDLIST_256 } from "@/wordlist256";
import { countOf } from "../groups/roster";
import { openStored, useIdentity } from "../identity";
import { goOffline, greetRestored, withdrawPush } from "../identity/engineHooks";
import {
  forgetPublished,
  readProfile,
  saveLook,
  savePhoto,
  saveStatus,
} from "../identity/profileItems";
import { loadProfileStores } from "../identity/profileStores";
import { readSlots } from "../identity/slots";
import { DEFAULT_AVATAR_COLOR } from "../identity/state";
import { isDuress, rememberShownData } from "../shownData";
import { findPicture, textOr, timeOr, toContact, toGroup, toMessage } from "./fromRecords";
import { forgetLastBackup } from "./lastBackup";
import { noteRestored } from "./restoredIdentity";
import { restoreSettings } from "./settings";

/**
 * Brings an identity back, and with a file what belonged to it. The keys are checked first and the
 * identity is stored last: wherever the phone dies, a second try does the rest. What the phone has
 * already is newer than the file, and stays.
 */

export interface Restored {
  orvelId: string;
  /** As many as the file has. */
  contacts: number;
  language: Locale | null;
}

/** Asked when the profile has another identity, which would be gone for good. */
export type MayReplace = (present: string, restored: string) => Promise<boolean>;

/** Of two profiles with one identity the first would lose what is written to it. */
export class IdentityInUseError extends Error {
  constructor(
    readonly slot: string,
    readonly profileName: string,
  ) {
    super(`another profile has this identity: ${profileName}`);
  }
}

/** Null when the user keeps the present identity: then nothing has changed. */
export async function restoreBackup(
  envelope: BackupEnvelope,
  passphrase: string,
  mayReplace: MayReplace,
): Promise<Restored | null> {
  const backup = await decryptBackup(envelope, passphrase);
  if (isDuress()) throw new WrongPassphraseError(); // after as long as for a wrong one
  let written: string[] = [];
  let language: Locale | null = null;
  const orvelId = await restoreIdentity({
    open: (slot) => identityFromStored(storedIdentityOf(backup), slot),
    mayReplace,
    before: async (slot, isOther, restoredId) => {
      written = await restoreContacts(backup);
      await restoreGroups(backup, restoredId, isOther);
      language = await restoreSettings(backup.preferences);
      await restoreMessages(backup);
      await restoreProfile(slot, backup, isOther);
    },
    restoredContacts: () => written,
    backupAt: Math.min(timeOr(backup.createdAt, 0), Date.now()) || null,
  });
  return orvelId === null ? null : { orvelId, contacts: backup.contacts.length, language };
}

/** The identity alone. Gives its Orvel ID. */
export async function restorePhrase(
  words: readonly string[],
  mayReplace: MayReplace,
): Promise<string | null> {
  const bytes = Uint8Array.from(words, (word) => {
    const byte = WORDLIST_256.indexOf(word);
    if (byte < 0) throw new WordedError(translate("backup.wordNotInDict", { word }));
    return byte;
  });
  return restoreIdentity({
    open: (slot) => importIdentity(slot, bytes, null, Date.now()),
    mayReplace,
  });
}

function storedIdentityOf({ identity }: OpenedBackup): StoredIdentity {
  const { publicKeyB64, secretKeyB64, signingPublicKeyB64, signingSecretKeyB64, createdAt } =
    isRecord(identity) ? identity : {};
  if (!isText(publicKeyB64) || !isText(secretKeyB64)) {
    throw new Error("Backup payload schema mismatch");
  }
  return {
    orvelId: "",
    publicKeyB64,
    secretKeyStored: secretKeyB64,
    signingPublicKeyB64: isText(signingPublicKeyB64) ? signingPublicKeyB64 : null,
    signingSecretKeyStored: isText(signingSecretKeyB64) ? signingSecretKeyB64 : null,
    createdAt: timeOr(createdAt, Date.now()),
  };
}

async function restoreIdentity({
  open,
  mayReplace,
  before = async () => {},
  restoredContacts = () => [],
  backupAt = null,
}: {
  open: (slot: string) => Identity;
  mayReplace: MayReplace;
  before?: (slot: string, isOther: boolean, orvelId: string) => Promise<void>;
  restoredContacts?: () => readonly string[];
  /** Epoch ms. */
  backupAt?: number | null;
}): Promise<string | null> {
  const slot = getActiveDbSlot();
  const isStillShown = rememberShownData();
  const checkShown = () => {
    if (!isStillShown()) throw new ProfileChangedError();
  };
  const present = (await loadIdentity(slot))?.orvelId;
  await vault.unlock(slot);
  checkShown();
  const restored = open(slot);
  try {
    const { orvelId } = restored;
    await refuseOfOtherProfile(orvelId, slot);
    checkShown();
    const isOther = present !== undefined && present !== orvelId;
    if (isOther && !(await mayReplace(present, orvelId))) return null;
    checkShown();
    await before(slot, isOther, orvelId);
    checkShown();
    await noteRestored(slot, { orvelId, backupAt }, present !== orvelId);
    checkShown();
    if (present !== orvelId) await storeIdentity(slot, restored, isOther);
    checkShown();
    const identity = await openStored();
    await loadProfileStores();
    await greetRestored(identity, restoredContacts()).catch(() => {}); // the next login tries again
    return orvelId;
  } finally {
    releaseIdentity(restored);
  }
}

async function refuseOfOtherProfile(orvelId: string, slot: string): Promise<void> {
  for (const other of await readSlots()) {
    if (other === slot) continue;
    const identity = await loadIdentity(other).catch((error: unknown) => {
      if (error instanceof DbKeyMismatchError) return null; // lost: a backup may be its way back
      throw error;
    });
    if (identity?.orvelId !== orvelId) continue;
    throw new IdentityInUseError(other, (await readProfile(other, orvelId)).displayName);
  }
}

async function storeIdentity(slot: string, identity: Identity, isOther: boolean): Promise<void> {
  if (isOther) {
    await withdrawPush().catch(() => {});
    goOffline();
    await Promise.allSettled([forgetPublished(slot), forgetLastBackup(slot)]);
  }
  await saveIdentity(identity, slot);
}

const isThere = <T>(value: T | null): value is T => value !== null;
const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

const CONTACTS_A_STEP = 50;

/** Gives those that were written. */
async function restoreContacts(backup: OpenedBackup): Promise<string[]> {
  const contacts: Contact[] = backup.contacts.map(toContact).filter(isThere);
  const roots = isRecord(backup.mailboxRoots) ? backup.mailboxRoots : {};
  const written: string[] = [];
  for (let at = 0; at < contacts.length; at += CONTACTS_A_STEP) {
    written.push(...(await addMissingContacts(contacts.slice(at, at + CONTACTS_A_STEP))));
  }
  for (const { orvelId } of contacts) {
    const root = roots[orvelId];
    if (!isText(root) || (await getContactMailboxRoot(orvelId))) continue;
    await setContactMailboxRoot(orvelId, root);
  }
  return written;
}

async function hasLeft(group: Group, ownId: string): Promise<boolean> {
  const countWhenLeft = await countAtLeaving(group.id, group.adminId ?? "");
  return countWhenLeft !== null && countOf(group, ownId) <= countWhenLeft;
}

/** But for those that the user has left since. `isOther`: what was left here was another's. */
async function restoreGroups(
  { groups }: OpenedBackup,
  ownId: string,
  isOther: boolean,
): Promise<void> {
  const known: (Group | null)[] = await Promise.all(listOf(groups).map(toGroup));
  const restored: Group[] = [];
  for (const group of known.filter(isThere)) {
    if (!isOther && (await hasLeft(group, ownId))) continue;
    // A backup doesn't say who was removed, and nobody would read what they write.
    restored.push(group.members.includes(ownId) ? group : { ...group, removed: true });
  }
  await addMissingGroups(restored);
}

/** Only of chats that there are: nobody could open, or delete, the others. */
async function restoreMessages({ messages }: OpenedBackup): Promise<void> {
  const chats = new Set<string>();
  for (const { orvelId } of await loadContacts()) chats.add(orvelId);
  for (const { id } of await loadGroups()) chats.add(id);
  const note = translate("backup.attachmentNotIncluded");
  const restored: Message[] = [];
  const takeTurn = takeTurns();
  for (const record of listOf(messages)) {
    const message = toMessage(record, note);
    if (message && chats.has(message.chatId)) restored.push(message);
    await takeTurn();
  }
  await addMissingMessages(restored);
}

async function restoreProfile(
  slot: string,
  { profile }: OpenedBackup,
  isOther: boolean,
): Promise<void> {
  if (!isRecord(profile)) return;
  const { displayName, avatarColor, profileStatus } = profile;
  if (isText(displayName)) {
    await saveLook(slot, displayName, textOr(avatarColor, DEFAULT_AVATAR_COLOR));
  }
  if (isText(profileStatus)) await saveStatus(slot, profileStatus);
  const present = isOther ? null : useIdentity.getState().avatarImage;
  await savePhoto(slot, (await findPicture(profile.avatarImage)) ?? present);
}
