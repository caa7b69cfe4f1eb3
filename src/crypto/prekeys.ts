import * as db from "@/db/local";
import { hook } from "@/runtime/hook";
import { inTurn } from "@/utils/inTurn";
import { isRecord } from "@/utils/json";
import { locks } from "@/utils/locks";
import { envelopeForOwnDevices } from "./envelope";
import type { Identity } from "./identity";
import {
  firstOpkId,
  mayPublish,
  nextSetId,
  OPK_COUNT,
  oldestKeptSet,
  setOfOpk,
  waitForNextSet,
} from "./prekeyIds";
import { dropMirroredBefore, mirroredSpkId, mirrorPreKeys } from "./prekeyMirror";
import { persistPqSpkWithReadback, persistSpkWithReadback, withSavedOpks } from "./prekeySecrets";
import {
  exportSpkForLinkedDevice,
  generatePqPreKey,
  generatePreKeys,
  type PreKeySet,
  publicKeyOf,
  publicPart,
  reconstructPreKeySetFromSecrets,
  type SignedPreKey,
} from "./prekeySet";

export { persistPqSpkWithReadback } from "./prekeySecrets";
export { exportSpkForLinkedDevice, type PreKeySet } from "./prekeySet";

/**
 * Prekeys let others open a session while this phone is off. A key whose secret might be lost is
 * never published, and neither is one that a relay may have handed out before.
 */

/** The relay socket, registered by its owner; null while there is none. */
export interface PreKeyRelay {
  /** Fails when no answer comes in time. */
  request(event: string, body: object): Promise<{ ok?: boolean; error?: string; bundle?: unknown }>;
  emit(event: string, body: object): void;
}
export const preKeyRelay = hook<() => PreKeyRelay | null>(() => null);

/**
 * Called when a relay has the first prekeys of this identity from this phone. Who knows it from
 * another phone writes in sessions and to mailboxes that aren't here. Only the database may be
 * waited for.
 */
export const greetContacts = hook<(identity: Identity) => Promise<void>>(async () => {});

/** The rows are those of the active profile, and have to be those of the identity's. */
function guardIdentity({ secretKey }: Identity): () => void {
  const checkProfile = db.guardProfile(secretKey.slot);
  checkProfile();
  return checkProfile;
}

async function needKeptPqSpk({ keyId, secretStored }: SignedPreKey): Promise<void> {
  if (await persistPqSpkWithReadback(db, keyId, secretStored)) return;
  throw new Error(
    `ensureDevicePreKeys: could not persist PQSPK secret for keyId ${keyId} — refusing to publish`,
  );
}

/** A set with ids that no stored key has. */
async function generateNextSet(identity: Identity): Promise<PreKeySet> {
  const checkProfile = guardIdentity(identity);
  const used = await Promise.all([
    db.prekeyIds("spk").then(([newest]) => newest),
    db.prekeyIds("pqspk").then(([newest]) => newest),
    db.getSpkKeyId(),
    db.getPqSpkKeyId(),
    db.getAcceptedSpkKeyId(),
    mirroredSpkId(identity.secretKey.slot),
  ]);
  const setId = nextSetId(...used);
  checkProfile();
  return generatePreKeys(identity, firstOpkId(setId), OPK_COUNT, setId, setId);
}

/** By the open identity: one that is opened anew, after a change of profile, has a run of its own. */
const running = new Map<Identity, Promise<PreKeySet>>();

/** The set to publish at a registration: the stored one, unless a relay may have it already. */
export function ensureDevicePreKeys(identity: Identity): Promise<PreKeySet> {
  const { slot } = identity.secretKey;
  const checkProfile = db.guardProfile(slot);
  const run =
    running.get(identity) ??
    inTurn(locks.prekeys(slot), async () => {
      checkProfile();
      return (await loadUnpublishedSet(identity)) ?? (await createSet(identity));
    }).finally(() => running.delete(identity));
  running.set(identity, run);
  return run;
}

async function loadUnpublishedSet(identity: Identity): Promise<PreKeySet | null> {
  const spkId = await db.getSpkKeyId();
  if (spkId === null || !mayPublish(spkId, await db.getAcceptedSpkKeyId())) return null;
  if ((await db.loadUnansweredSets()).has(spkId)) return null;
  const spk = await db.loadSpkSecret(spkId);
  if (!spk) return null;
  const opks = [...(await db.loadAllOpkSecrets())].filter(([keyId]) => setOfOpk(keyId) === spkId);

  let pqSpkId = await db.getPqSpkKeyId();
  let pqSpk = pqSpkId === null ? null : await db.loadPqSpkSecret(pqSpkId);
  if (pqSpkId === null || !pqSpk) {
    const fresh = generatePqPreKey(identity, nextSetId(pqSpkId, ...(await db.prekeyIds("pqspk"))));
    await needKeptPqSpk(fresh);
    pqSpkId = fresh.keyId;
    pqSpk = fresh.secretStored;
  }

  const opkSecrets = new Map(opks);
  const set = reconstructPreKeySetFromSecrets(identity, spkId, spk, opkSecrets, pqSpkId, pqSpk);
  await saveResealed(set, { spk, pqSpk, opkSecrets });
  return set;
}

/** Writes back secrets that were stored in their earlier, unsealed form. */
async function saveResealed(
  { signedPreKey, pqSignedPreKey, opkSecrets }: PreKeySet,
  stored: { spk: string; pqSpk: string; opkSecrets: ReadonlyMap<number, string> },
): Promise<void> {
  const resealedOpks = [...opkSecrets].filter(
    ([id, secret]) => stored.opkSecrets.get(id) !== secret,
  );
  const writes = [db.saveOpkSecrets(new Map(resealedOpks))];
  if (signedPreKey.secretStored !== stored.spk) {
    writes.push(db.saveSpkSecret(signedPreKey.keyId, signedPreKey.secretStored));
  }
  if (pqSignedPreKey.secretStored !== stored.pqSpk) {
    writes.push(db.savePqSpkSecret(pqSignedPreKey.keyId, pqSignedPreKey.secretStored));
  }
  await db.tryForProfile(Promise.all(writes));
}

async function createSet(identity: Identity): Promise<PreKeySet> {
  const set = await generateNextSet(identity);
  const { keyId } = set.signedPreKey;
  if (!(await persistSpkWithReadback(set.signedPreKey))) {
    throw new Error(
      `ensureDevicePreKeys: could not persist SPK secret for keyId ${keyId} — refusing to publish`,
    );
  }
  await needKeptPqSpk(set.pqSignedPreKey);
  await db.tryForProfile(db.setSpkKeyId(keyId)); // its age counts once it is published
  return withSavedOpks(set);
}

/**
 * To be called whenever a relay has accepted a set. Only now is it sure that the one before is no
 * longer handed out, and secrets that nobody can ask for any more are deleted.
 */
export async function notePreKeysAccepted(identity: Identity, spkId: number): Promise<void> {
  guardIdentity(identity);
  const acceptedBefore = await db.getAcceptedSpkKeyId();
  if (!mayPublish(spkId, acceptedBefore)) return;
  if (acceptedBefore === null) await greetContacts(identity); // first: the process may end here
  await db.setAcceptedSpkKeyId(spkId);
  await db.setSpkCreatedAt(Date.now());
  await db.deletePrekeysBelow("spkoffered", spkId + 1);

  const oldest = oldestKeptSet(acceptedBefore);
  const expired = (await db.prekeyIds("spk")).filter((keyId) => keyId < oldest);
  if (expired.length === 0) return;
  await db.deletePrekeysBelow("spk", oldest);
  await db.forgetOpeningsBelow(oldest, identity.orvelId);
  await db.deletePrekeysBelow("pqspk", oldest);
  await db.deletePrekeysBelow("opk", firstOpkId(oldest));
  await dropMirroredBefore(identity.secretKey.slot, oldest, expired);
}

/**
 * After lost answers the relay is asked which keys it hands out. Gives whether they are this phone's;
 * else they never got there, and may be offered again.
 */
async function settleUnanswered(relay: PreKeyRelay, identity: Identity): Promise<boolean> {
  const { slot } = identity.secretKey;
  const checkProfile = db.guardProfile(slot);
  const accepted = await db.getAcceptedSpkKeyId();
  // One that was accepted may still stand there, if the phone has died while that was noted.
  const unanswered = [...(await db.loadUnansweredSets()).keys()].filter((id) =>
    mayPublish(id, accepted),
  );
  if (unanswered.length === 0) return false;
  const { ok, error, bundle } = await relay.request("prekeys:fetch", { orvelId: identity.orvelId });
  checkProfile();
  if (!ok && error !== "not_found") return false;
  const offered = isRecord(bundle) && isRecord(bundle.signedPreKey) ? bundle.signedPreKey : {};
  for (const keyId of unanswered) {
    const secretStored = await db.loadSpkSecret(keyId);
    if (!secretStored || publicKeyOf(slot, secretStored) !== offered.publicKeyB64) continue;
    tellOwnDevices(relay, identity, { keyId, secretStored });
    await notePreKeysAccepted(identity, keyId);
    return true;
  }
  for (const keyId of unanswered) await db.noteSetRefused(keyId);
  return false;
}

/** How long nothing is uploaded, since answers got lost. */
export const preKeyWaitMs = async (): Promise<number> =>
  waitForNextSet([...(await db.loadUnansweredSets()).values()], Date.now());

/**
 * Publishes a set over the relay socket: the last one, if the relay has refused it, else a new one.
 * When the answer is lost, nobody knows whether its keys are handed out. They stay, but aren't offered
 * again, and the next set has to wait, until the relay says it.
 */
export function uploadPreKeys(identity: Identity, deviceId: string): Promise<void> {
  const checkProfile = db.guardProfile(identity.secretKey.slot);
  return inTurn(locks.prekeys(identity.secretKey.slot), async () => {
    checkProfile();
    const relay = preKeyRelay();
    if (!relay || (await settleUnanswered(relay, identity).catch(() => false))) return;
    checkProfile();
    if ((await preKeyWaitMs()) > 0) return;
    const unpublished = await db.tryForProfile(loadUnpublishedSet(identity));
    const { set, hasPqSpk } = unpublished
      ? { set: unpublished, hasPqSpk: true }
      : await createSetForUpload(identity);
    const { keyId } = set.signedPreKey;
    void mirrorOnce(identity.secretKey.slot, set); // a second copy is nothing to wait for
    await db.noteSetSent(keyId);
    const answer = await relay.request("prekeys:upload", {
      deviceId,
      signedPreKey: publicPart(set.signedPreKey),
      oneTimePreKeys: set.oneTimePreKeys,
      ...(hasPqSpk && { pqSignedPreKey: publicPart(set.pqSignedPreKey) }),
    });
    checkProfile();
    if (answer.ok !== true) {
      await db.noteSetRefused(keyId);
      throw new Error(answer.error || "failed to upload prekeys");
    }
    tellOwnDevices(relay, identity, set.signedPreKey);
    await db.tryForProfile(notePreKeysAccepted(identity, keyId));
  });
}

async function mirrorOnce(slot: string, set: PreKeySet): Promise<void> {
  if ((await mirroredSpkId(slot)) !== set.signedPreKey.keyId) await mirrorPreKeys(slot, set);
}

async function createSetForUpload(
  identity: Identity,
): Promise<{ set: PreKeySet; hasPqSpk: boolean }> {
  const set = await generateNextSet(identity);
  const { signedPreKey, pqSignedPreKey } = set;
  const { keyId } = signedPreKey;
  if (!(await db.tryForProfile(persistSpkWithReadback(signedPreKey)))) {
    throw new Error(
      `uploadPreKeys: could not persist SPK secret for keyId ${keyId} — refusing to publish`,
    );
  }
  await db.tryForProfile(db.setSpkKeyId(keyId));
  const hasPqSpk = Boolean(
    await db.tryForProfile(
      persistPqSpkWithReadback(db, pqSignedPreKey.keyId, pqSignedPreKey.secretStored),
    ),
  );
  return { set: await withSavedOpks(set), hasPqSpk };
}

/**
 * So that each of them can answer a session that was opened with the new signed prekey. Before it is noted as
 * accepted: that takes a while, and if the phone dies meanwhile, they are told at the next login.
 */
function tellOwnDevices(
  relay: PreKeyRelay,
  identity: Identity,
  { keyId, secretStored }: Pick<SignedPreKey, "keyId" | "secretStored">,
): void {
  try {
    const spkSecretB64 = exportSpkForLinkedDevice(identity.secretKey.slot, secretStored);
    const deviceSync = { type: "spk", spkId: keyId, spkSecretB64 } as const;
    relay.emit("envelope", envelopeForOwnDevices(identity, { deviceSync }));
  } catch {
    // They get the next one.
  }
}
