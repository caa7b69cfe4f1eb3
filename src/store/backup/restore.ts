import { ApiError, lookupIdentityOn } from "@/api/identityDirectory";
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
  DbKeyMismatchError,
  getActiveDbSlot,
  loadIdentity,
  ProfileChangedError,
  saveRestored,
} from "@/db/local";
import { getHomeRelay, officialRelayBaseUrl } from "@/net/homeRelay";
import { sameRelay } from "@/net/relay";
import { awaitTorFor } from "@/net/relayFetch";
import { withTimeLimit } from "@/platform/time/timeLimit";
import { translate } from "@/runtime/services";
import type { Locale } from "@/types/locale";
import { isRecord, isText } from "@/utils/json";
import { WordedError } from "@/utils/wordedError";
import { WORDLIST_256 } from "@/wordlist256";
import { isAcquaintance } from "../contacts";
import { openStored, useIdentity } from "../identity";
import { goOffline, goOnlineIfPossible, withdrawPush } from "../identity/engineHooks";
import { readProfile } from "../identity/profileItems";
import { loadProfileStores } from "../identity/profileStores";
import { readSlots } from "../identity/slots";
import { forgetLoadedChats } from "../messages";
import { ifStillShown, isDuress, rememberShownData } from "../shownData";
import { type Belongings, NO_BELONGINGS, readBelongings } from "./belongings";
import { timeOr, toContact } from "./fromRecords";
import {
  greetAfterRestore,
  keepPresentLook,
  type RestoredItems,
  storeRestoredItems,
} from "./restoredItems";
import { languageOf } from "./settings";

/**
 * Brings an identity back, and with a file what belonged to it: all of it or nothing, wherever the
 * phone dies. What the phone has already is newer than the file, and stays.
 */

export interface Restored {
  orvelId: string;
  /** As many as the file has, but for strangers from groups. */
  contacts: number;
  language: Locale | null;
  /** The file is of an earlier version: messages no longer disappear in the chats that came back. */
  lacksTimers: boolean;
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
  const orvelId = await restoreIdentity({
    open: (slot) => identityFromStored(storedIdentityOf(backup), slot),
    mayReplace,
    read: (ownId, isOther) => readBelongings(backup, ownId, isOther),
    backupAt: Math.min(timeOr(backup.createdAt, 0), Date.now()) || null,
  });
  if (orvelId === null) return null;
  return {
    orvelId,
    contacts: backup.contacts.map(toContact).filter((one) => one && isAcquaintance(one)).length,
    language: languageOf(backup.preferences),
    lacksTimers: backup.timers === undefined,
  };
}

/** Asked when the relay doesn't know the identity that the words stand for: one of them may be wrong. */
export type MayBeUnknown = () => Promise<boolean>;

const LOOKUP_LIMIT_MS = 30_000;

/**
 * By the official relay, where the words alone lead. Only its own word counts: without a network, a restore
 * goes on.
 */
async function isUnknown(orvelId: string): Promise<boolean> {
  const relay = officialRelayBaseUrl();
  try {
    if (!(await awaitTorFor(relay))) return false; // it has just begun to start on a new phone
    await withTimeLimit(LOOKUP_LIMIT_MS, "no answer", () => lookupIdentityOn(relay, orvelId));
    return false;
  } catch (error) {
    return error instanceof ApiError && error.status === 404;
  }
}

/** The identity alone. Gives its Orvel ID; null when the user stops it: then nothing has changed. */
export async function restorePhrase(
  words: readonly string[],
  mayReplace: MayReplace,
  mayBeUnknown: MayBeUnknown,
): Promise<string | null> {
  const bytes = Uint8Array.from(words, (word) => {
    const byte = WORDLIST_256.indexOf(word);
    if (byte < 0) throw new WordedError(translate("backup.wordNotInDict", { word }));
    return byte;
  });
  const ask = ifStillShown(mayBeUnknown); // the decoy may be open before the relay has answered
  return restoreIdentity({
    open: (slot) => importIdentity(slot, bytes, null, Date.now()),
    isWanted: async (orvelId) => !(await isUnknown(orvelId)) || ask(),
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
  isWanted = async () => true,
  mayReplace,
  read = async () => NO_BELONGINGS,
  backupAt = null,
}: {
  open: (slot: string) => Identity;
  /** Asked for an identity that the profile doesn't have yet. */
  isWanted?: (orvelId: string) => Promise<boolean>;
  mayReplace: MayReplace;
  read?: (orvelId: string, isOther: boolean) => Promise<Belongings>;
  /** Epoch ms. */
  backupAt?: number | null;
}): Promise<string | null> {
  const slot = getActiveDbSlot();
  const isStillShown = rememberShownData();
  const checkShown = () => {
    if (!isStillShown()) throw new ProfileChangedError();
  };
  await storeRestoredItems(slot);
  const present = (await loadIdentity(slot))?.orvelId;
  await vault.unlock(slot);
  checkShown();
  const restored = open(slot);
  try {
    const { orvelId } = restored;
    await refuseOfOtherProfile(orvelId, slot);
    checkShown();
    const isNew = present !== orvelId;
    if (isNew && !(await isWanted(orvelId))) return null;
    checkShown();
    const isOther = isNew && present !== undefined;
    if (isOther && !(await mayReplace(present, orvelId))) return null;
    checkShown();
    const { rows, items } = await read(orvelId, isOther);
    checkShown();
    const { secretKeyStored, signingSecretKeyStored } = restored;
    const secrets = isNew ? { secretKeyStored, signingSecretKeyStored } : null;
    const allItems: RestoredItems = { ...items, secrets, restored: { orvelId, backupAt } };
    const save = () =>
      saveRestored(isNew ? restored : null, rows, JSON.stringify(allItems), backupAt);
    await (isOther ? offline(save) : save());
    checkShown();
    const homeBefore = getHomeRelay();
    const identity = await openStored(isOther).catch(async (error: unknown) => {
      if (!isNew && isStillShown()) await keepPresentLook().catch(() => {});
      throw error;
    });
    if (!isNew && !sameRelay(homeBefore, getHomeRelay())) {
      goOffline(); // the open connection leads to the relay of before
      goOnlineIfPossible(identity);
    }
    forgetLoadedChats();
    await loadProfileStores();
    await greetAfterRestore(identity).catch(() => {}); // the next start tries again
    return orvelId;
  } finally {
    releaseIdentity(restored);
  }
}

/** The present identity writes and receives nothing any more, unless it stays after all. */
async function offline<T>(replace: () => Promise<T>): Promise<T> {
  await withdrawPush().catch(() => {});
  goOffline();
  try {
    return await replace();
  } catch (error) {
    const { identity } = useIdentity.getState();
    if (identity) goOnlineIfPossible(identity);
    throw error;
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
