import type { Identity } from "@/crypto/identity";
import { randomUuid } from "@/crypto/uuid";
import {
  enqueueOutboxJob,
  getAcceptedSpkKeyId,
  hasSessionWithAny,
  loadContacts,
  loadRatchetSession,
} from "@/db/local";
import { runForProfile } from "@/db/profileWork";
import { isForeign } from "@/net/homeRelay";
import { loadToldMailboxes } from "@/net/mailboxList";
import { PERSON_MAX_PIXELS, pixelsOfDataUri } from "@/platform/pictures/pictureSize";
import { setIdItem } from "@/platform/secureStore/idItems";
import { findContact, isAccepted } from "@/store/contacts";
import { useIdentity } from "@/store/identity";
import { isDuress } from "@/store/shownData";
import type { Contact } from "@/types/contact";
import type { WireEnvelope } from "@/types/wire";
import { inLanes } from "@/utils/inLanes";
import { inTurn } from "@/utils/inTurn";
import { isText } from "@/utils/json";
import { locks } from "@/utils/locks";
import { ss } from "@/utils/secureStore";
import { showGroups } from "../groups/ownersList";
import { directJob, enqueueForRetry, flushOutbox } from "../outbox";
import { canReach, canSend, unaskedProfile } from "../outbox/jobs";
import { askSoon } from "../receiving/textGaps";
import type { AvatarFields } from "../sending/payload";
import { encryptAndDeliver } from "../sending/transmit";
import { type OwnProfile, PROFILE_FOR_LATER, profilePayload, readOwnProfile } from "./ownProfile";

export { avatarFieldsFor } from "./ownProfile";

/** Tells peers who we are, how we look, and how we can be reached. */

/** Peers at once: each costs a round trip. */
const LANES = 8;
const MAX_PRESET_NAME_LENGTH = 32;

/** Inline data of a picture that can be drawn, or the name of a preset; never an address or a file. */
const isAcceptableAvatar = (value: unknown): value is string =>
  isText(value) &&
  (pixelsOfDataUri(value) <= PERSON_MAX_PIXELS ||
    (value !== "" && value.length <= MAX_PRESET_NAME_LENGTH && !/[:/\\]/.test(value)));

/** What becomes of a peer's photo. Null: it is removed. Undefined: it stays. */
export function receivedAvatar(payload: Partial<AvatarFields>): string | null | undefined {
  if (payload.senderImageCleared === true) return null;
  return isAcceptableAvatar(payload.senderImage) ? payload.senderImage : undefined;
}

/** FNV-1a over the text's UTF-16 units. */
export function profileFingerprint(text: string): string {
  let hash = 0x811c9dc5;
  for (let i = 0; i < text.length; i++) hash = Math.imul(hash ^ text.charCodeAt(i), 0x01000193);
  return (hash >>> 0).toString(16).padStart(8, "0");
}

const fingerprintOf = ({ look, senderStatus, avatar, photoVis, reach }: OwnProfile): string =>
  profileFingerprint(
    JSON.stringify({ ...look, senderStatus, senderImage: avatar, photoVis, ...reach }),
  );

/** Completes when a relay has accepted it. */
const deliverProfile = (
  { orvelId, publicKeyB64 }: Contact,
  identity: Identity,
  payload: string,
  wakeHint?: WireEnvelope["wakeHint"],
): Promise<unknown> =>
  encryptAndDeliver(
    {
      id: randomUuid(),
      recipientOrvelId: orvelId,
      recipientPublicKeyB64: publicKeyB64,
      payload,
      hints: wakeHint && { wakeHint },
      marksOpening: true,
    },
    identity,
  );

const profileBroadcastHashKey = (orvelId: string): string => `orvel.pbh.${orvelId}`;

/** "<fingerprint> <Orvel ID> …": the profile sent last, and the peers that haven't got it. */
async function readLastBroadcast(orvelId: string): Promise<[fingerprint: string, ...string[]]> {
  const stored = await ss.get(profileBroadcastHashKey(orvelId)).catch(() => null);
  const [fingerprint = "", ...missed] = (stored ?? "").split(" ");
  return [fingerprint, ...missed];
}

/**
 * Sends the profile to all peers with a session if it has changed, and else to those that haven't
 * got it yet. Never fails for a single peer.
 */
export async function broadcastProfileUpdate(
  identity: Identity,
  { force = false } = {},
): Promise<void> {
  await inTurn(locks.profileBroadcast(), async () => {
    if (!canSend()) return;
    await runForProfile(identity.secretKey.slot, (checkProfile) =>
      broadcast(identity, force, checkProfile),
    );
  });
}

async function broadcast(
  identity: Identity,
  force: boolean,
  checkProfile: () => void,
): Promise<void> {
  const profile = await readOwnProfile();
  const fingerprint = fingerprintOf(profile);
  const [lastFingerprint, ...missedBefore] = await readLastBroadcast(identity.orvelId);
  const isNew = force || fingerprint !== lastFingerprint;
  if (!isNew && (missedBefore.length === 0 || !(await hasSessionWithAny(missedBefore)))) return;
  checkProfile();

  const contacts = await loadContacts();
  const due = isNew ? contacts : contacts.filter(({ orvelId }) => missedBefore.includes(orvelId));
  const missed: string[] = [];
  await inLanes(due, LANES, async (contact) => {
    const { orvelId } = contact;
    try {
      checkProfile();
      if (!(await loadRatchetSession(orvelId))) throw new Error("no session");
      if (!canReach(orvelId)) throw new Error("offline");
      const isListed = (await loadToldMailboxes(orvelId)).list !== null;
      if (isListed) return void (await enqueueOutboxJob(unaskedProfile(contact)));
      const sent = deliverProfile(contact, identity, profilePayload(profile, contact), "silent");
      if (!isForeign(contact)) return void (await sent);
      missed.push(orvelId); // until its relay has answered, however long that takes
      void sent.then(() => noteTold(orvelId, identity, fingerprint)).catch(() => {});
    } catch {
      missed.push(orvelId);
    }
  });
  void flushOutbox(identity);
  checkProfile(); // it may have been deleted meanwhile
  const record = [fingerprint, ...missed].join(" ");
  const item = profileBroadcastHashKey(identity.orvelId);
  await setIdItem(item, record, identity.secretKey.slot).catch(() => {});
}

/** Takes the peer off those that haven't got the profile, if it is still the same. */
const noteTold = (peerId: string, identity: Identity, fingerprint: string): Promise<void> =>
  inTurn(locks.profileBroadcast(), () =>
    runForProfile(identity.secretKey.slot, async (checkProfile) => {
      const [last, ...missed] = await readLastBroadcast(identity.orvelId);
      checkProfile();
      if (last !== fingerprint) return;
      const record = [last, ...missed.filter((orvelId) => orvelId !== peerId)].join(" ");
      await setIdItem(profileBroadcastHashKey(identity.orvelId), record, identity.secretKey.slot);
    }),
  );

/** To one peer, in a new session if there is none; or later, from the outbox. Never fails. */
export async function sendProfileTo(contact: Contact, identity: Identity): Promise<void> {
  if (isDuress()) return;
  const send = async (checkProfile: () => void) => {
    const known = await findContact(contact.orvelId);
    const payload = profilePayload(await readOwnProfile(), known);
    checkProfile();
    try {
      if (!canReach(contact.orvelId)) throw new Error("offline");
      await deliverProfile(known ?? contact, identity, payload);
    } catch {
      checkProfile();
      await enqueueForRetry(identity, contact, payload);
    }
  };
  await runForProfile(identity.secretKey.slot, send).catch(() => {});
}

/**
 * Tells every accepted contact how this phone is reached, in new sessions: those that they have are
 * another phone's. Once it ends, nothing can keep that back.
 */
export const greetAllContacts = (identity: Identity): Promise<void> =>
  greet(identity, async () => true);

async function greet(
  identity: Identity,
  isDue: (orvelId: string) => Promise<boolean>,
): Promise<void> {
  for (const contact of await loadContacts()) {
    if (!isAccepted(contact) || !(await isDue(contact.orvelId))) continue;
    await enqueueOutboxJob(directJob(randomUuid(), contact, PROFILE_FOR_LATER));
  }
  await showGroups(identity);
  void flushOutbox(identity);
}

/** Who came back with a backup, and whoever else has no session with this phone. */
export async function greetRestoredContacts(
  identity: Identity,
  restored: readonly string[],
): Promise<void> {
  await inTurn(locks.prekeys(identity.secretKey.slot), async () => {
    if ((await getAcceptedSpkKeyId()) === null) return; // the first login greets everybody
    await greet(
      identity,
      async (orvelId) => restored.includes(orvelId) || !(await loadRatchetSession(orvelId)),
    );
  });
}

/**
 * To someone whom the user has accepted. It is stored first: the app may end before a relay has it, and
 * nobody would say it again.
 */
export function introduceTo(contact: Contact): void {
  const { identity } = useIdentity.getState();
  if (!identity || isDuress()) return;
  const introduce = async () => {
    await enqueueOutboxJob(directJob(randomUuid(), contact, PROFILE_FOR_LATER));
    void flushOutbox(identity);
  };
  void runForProfile(identity.secretKey.slot, introduce).catch(() => {});
  askSoon(contact.orvelId, identity); // strangers aren't asked for what a relay has lost
}
