/*
 * Hands out the ratchet session to write to a peer in, and opens one when none fits. A stored
 * session is returned as long as the peer has answered it or its opening is young enough.
 * Otherwise the peer's prekeys are fetched, the signing key to hold them against is chosen, and
 * X3DH yields the root key that a new ratchet starts from. The contact's signing key, the former
 * session and the new one are then written in that order. All of it runs under the peer's lock, so
 * two callers can't both open a session.
 */
import type { Identity } from "@/crypto/identity";
import { verifyDetached } from "@/crypto/primitives";
import {
  initRatchet,
  type RatchetSession,
  reviveRatchetState,
  serializeRatchetState,
} from "@/crypto/ratchet";
import { performX3DH, type SignedPublicPreKey } from "@/crypto/x3dh";
import {
  deleteAllSessions,
  getActiveDbSlot,
  guardProfile,
  keepReplacedSigningKey,
  loadFormerSessions,
  loadRatchetSession,
  ProfileChangedError,
  saveRatchetSession,
  setSessionAside,
  tryForProfile,
} from "@/db/local";
import { findPeer, useContacts } from "@/store/contacts";
import { lookupContact } from "@/store/contacts/directory";
import type { Contact } from "@/types/contact";
import { DAY_MS } from "@/utils/durations";
import { fromB64 } from "@/utils/encoding";
import { getSocket } from "./relaySocket";
import { type LockContext, withSessionLock } from "./sessions/lock";
import { type FetchedBundle, fetchBundle } from "./sessions/preKeyBundle";

export { type LockContext, withSessionLock } from "./sessions/lock";

/** The ratchet sessions with peers: one current session for each. */

export const endSessions = (peerId: string): Promise<void> =>
  withSessionLock(peerId, () => deleteAllSessions(peerId));

/**
 * A caller that already holds this peer's lock must pass its `context`. Without it the call queues
 * behind the very work that awaits it, and neither ends.
 */
export const getOrCreateSession = (
  peerId: string,
  peerPublicKeyB64: string,
  identity: Identity,
  context?: LockContext,
): Promise<RatchetSession> =>
  withSessionLock(
    peerId,
    () => getOrCreateSessionLocked(peerId, peerPublicKeyB64, identity),
    context,
  );

/**
 * An opening that the peer hasn't answered for so long is made anew: some day the peer deletes the
 * prekeys that it was made for.
 */
const MAX_UNANSWERED_MS = 7 * DAY_MS;

/**
 * Only a session that still carries `x3dhInit` can be outdated; reading the peer's first answer
 * removes that field. A missing `createdAtMs` counts as 0, so such an unanswered session is
 * outdated at once. One opened 8 days ago is made anew, one of exactly 7 days is not yet.
 */
export const isOutdated = ({ x3dhInit, createdAtMs = 0 }: RatchetSession): boolean =>
  x3dhInit !== undefined && Date.now() - createdAtMs > MAX_UNANSWERED_MS;

/** The caller holds the peer's lock, also while this asks the network. */
async function getOrCreateSessionLocked(
  peerId: string,
  peerPublicKeyB64: string,
  identity: Identity,
): Promise<RatchetSession> {
  const text = await loadRatchetSession(peerId);
  const stored = text ? reviveRatchetState(text, identity.secretKey.slot) : null;
  if (stored && !isOutdated(stored)) return stored;
  const created = createSession(peerId, peerPublicKeyB64, identity);
  // With an outdated session at hand, a null from the attempt means going on with the old one.
  // With none stored, errors such as "offline" reach the caller.
  return stored ? ((await tryForProfile(created)) ?? stored) : created;
}

async function needContact(peerId: string): Promise<Contact> {
  const contact = await findPeer(peerId);
  if (!contact) throw new Error("contact_not_found");
  return contact;
}

async function createSession(
  peerId: string,
  peerPublicKeyB64: string,
  identity: Identity,
): Promise<RatchetSession> {
  if (!getSocket()) throw new Error("offline");
  // Taken before the first await, so that the check after the fetch compares with the profile that
  // the call began in.
  const checkProfile = guardProfile();
  const fetched = await fetchBundle(peerId, await needContact(peerId));
  checkProfile();
  const contact = await needContact(peerId); // as it is now: the network may have taken long
  // Asked before anything is written. Sessions set aside count too, so a peer once written to
  // doesn't become a first contact again when its current session is gone.
  const isFirst = !(await hasSession(peerId));
  const signingPublicKeyB64 = await signingKeyOf(contact, fetched, isFirst);

  // The identity key comes from the caller; the fetched bundle carries none.
  const bundle = { ...fetched, signingPublicKeyB64, identityKeyB64: peerPublicKeyB64 };
  const session = openSession(identity, bundle);
  // First the keys, for without them the peer's sealed answers could never be checked.
  const { signingPublicKeyB64: replaced } = contact;
  if (replaced && replaced !== signingPublicKeyB64) await keepReplacedSigningKey(peerId, replaced);
  await useContacts.getState().changeContact(peerId, () => ({ signingPublicKeyB64 }));
  // Has to come before the save: afterwards it would be the new session that is set aside.
  await setSessionAside(peerId);
  await saveSessionState(peerId, session);
  return session;
}

const hasSession = async (peerId: string): Promise<boolean> =>
  (await loadRatchetSession(peerId)) !== null || (await loadFormerSessions(peerId)).length > 0;

/**
 * Input that can't be decoded counts as not signed, so it makes a stored key doubtful instead of
 * ending the call.
 */
function hasSigned(keyB64: string, { publicKeyB64, signatureB64 }: SignedPublicPreKey): boolean {
  try {
    return verifyDetached(fromB64(publicKeyB64), fromB64(signatureB64), fromB64(keyB64));
  } catch {
    return false;
  }
}

/**
 * The stored one, but before the first session both are the relay's word, and it may have lied when
 * the contact was added.
 */
async function signingKeyOf(
  contact: Contact,
  bundle: FetchedBundle,
  isFirst: boolean,
): Promise<string> {
  const { signingPublicKeyB64: stored } = contact;
  const isDoubtful = isFirst && stored && !hasSigned(stored, bundle.signedPreKey);
  // Say A is stored and the bundle brings B. After the first session A stays. Before it, A stays
  // only if it signed the prekey; else B is taken, or A after all when the bundle brings no key.
  const known = (!isDoubtful && stored) || bundle.signingPublicKeyB64 || stored;
  if (known) return known;
  const record = await tryForProfile(lookupContact(contact));
  // Noted even when the record has no signing key and the call fails below.
  if (record) useContacts.getState().noteDirectoryKey(contact.orvelId, record.publicKey);
  if (record?.signingPublicKey) return record.signingPublicKey;
  throw new Error("no_signing_key");
}

function openSession(
  identity: Identity,
  bundle: Parameters<typeof performX3DH>[1],
): RatchetSession {
  const { rootKey, myEphemeralPublicKeyB64, version, pqCiphertextB64 } = performX3DH(
    identity,
    bundle,
  );
  const { signedPreKey, oneTimePreKey, pqSignedPreKey } = bundle;
  // Without a version 2 agreement the ratchet starts with no post-quantum key of the peer, even if
  // the bundle offered one.
  const peerPqKey = version === 2 && pqSignedPreKey ? fromB64(pqSignedPreKey.publicKeyB64) : null;
  try {
    const peerKey = fromB64(signedPreKey.publicKeyB64);
    const { slot } = identity.secretKey;
    return {
      ...initRatchet(slot, rootKey, peerKey, true, null, null, peerPqKey),
      x3dhInit: {
        aliceEKB64: myEphemeralPublicKeyB64,
        spkId: signedPreKey.keyId,
        opkId: oneTimePreKey?.keyId ?? null,
        ...(pqCiphertextB64 && { pqCtB64: pqCiphertextB64 }),
      },
    };
  } finally {
    // Also reached when decoding the peer's key or starting the ratchet throws, so the root key
    // doesn't stay in memory then either.
    rootKey.fill(0);
  }
}

/** What is stored of a session. Its state never holds more than `MAX_SKIPPED_KEYS` keys. */
export function sessionText(session: RatchetSession): string {
  // A session belongs to the slot it was made in. After a switch of profiles it would otherwise be
  // written into the other profile's storage.
  if (session.slot !== getActiveDbSlot()) throw new ProfileChangedError();
  return serializeRatchetState(session);
}

export const saveSessionState = async (peerId: string, session: RatchetSession): Promise<void> =>
  saveRatchetSession(peerId, sessionText(session));
