import * as db from "@/db/local";
import { type PreKeySet, type SignedPreKey, taggedError } from "./prekeySet";
import { secretB64Equals } from "./primitives";
import type { StoredSecret } from "./vault";

/**
 * Saves the secrets of prekeys. One that doesn't read back as it was written can't be published. A
 * change of profile ends all of it: a second try would write into the other profile.
 */

const READBACK_ATTEMPTS = 2;

/** False when the secret reads back otherwise; an error when the last attempt failed. */
async function saveWithReadback(
  tag: string,
  secret: StoredSecret,
  save: () => Promise<void>,
  load: () => Promise<string | null>,
): Promise<boolean> {
  const checkProfile = db.guardProfile();
  let failure: Error | null = null;
  for (let attempt = 0; attempt < READBACK_ATTEMPTS; attempt++) {
    try {
      failure = null;
      await save();
      if (secretB64Equals(await load(), secret)) return true;
    } catch (error) {
      checkProfile();
      failure = taggedError(tag, error);
    }
  }
  if (failure) throw failure;
  return false;
}

export const persistSpkWithReadback = ({
  keyId,
  secretStored,
}: Pick<SignedPreKey, "keyId" | "secretStored">): Promise<boolean> =>
  saveWithReadback(
    "saveSpkSecret",
    secretStored,
    () => db.saveSpkSecret(keyId, secretStored),
    () => db.loadSpkSecret(keyId),
  );

type PqPreKeyRepository = Pick<typeof db, "savePqSpkSecret" | "loadPqSpkSecret" | "setPqSpkKeyId">;

export async function persistPqSpkWithReadback(
  repository: PqPreKeyRepository,
  keyId: number,
  secret: StoredSecret,
): Promise<boolean> {
  const isKept = await saveWithReadback(
    "persistPqSpk",
    secret,
    () => repository.savePqSpkSecret(keyId, secret),
    () => repository.loadPqSpkSecret(keyId),
  );
  if (isKept) await db.tryForProfile(repository.setPqSpkKeyId(keyId));
  return isKept;
}

/** Without the one-time prekeys when their secrets can't be saved. */
export async function withSavedOpks(set: PreKeySet): Promise<PreKeySet> {
  const isSaved = await db.tryForProfile(db.saveOpkSecrets(set.opkSecrets).then(() => true));
  return isSaved ? set : { ...set, oneTimePreKeys: [], opkSecrets: new Map() };
}
