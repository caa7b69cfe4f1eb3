import { FEDERATION, MAILBOX_ENABLED } from "@/config";
import {
  type InnerMessage,
  type OpenedMessage,
  openEnvelope,
  openEnvelopeV2,
} from "@/crypto/envelope";
import type { Identity } from "@/crypto/identity";
import { carriesMessage } from "@/crypto/innerEnvelope";
import { deriveOrvelId, keyMatchesOrvelId, normalizeOrvelId } from "@/crypto/orvelId";
import { VaultKeyUnavailableError } from "@/crypto/vault";
import {
  guardProfile,
  membershipsOf,
  perProfile,
  replacedSigningKeys,
  tryForProfile,
} from "@/db/local";
import { runForProfile } from "@/db/profileWork";
import { relayNow } from "@/net/relayClock";
import { pause } from "@/platform/time/pause";
import {
  findMember,
  findPeer,
  NoAnswerError,
  UnreachableMemberError,
  useContacts,
} from "@/store/contacts";
import { isDuress } from "@/store/shownData";
import type { Contact } from "@/types/contact";
import type { ReceiveOutcome, WireEnvelope } from "@/types/wire";
import { fromB64, tryFromB64 } from "@/utils/encoding";
import { inTurn } from "@/utils/inTurn";
import { locks } from "@/utils/locks";
import { sharedWork } from "@/utils/sharedWork";
import { resolveSigningKey } from "../groups/signers";
import { fetchMailboxOverTor } from "../mailboxSocket";
import { handleSelfCopy } from "../sending/selfCopies";
import { decryptAndAppend } from "./decryptAndAppend";
import { introducedContact } from "./introduction";
import { isForSomebodyElse } from "./passedOn";
import { judgeUnopened, judgeUnreadable } from "./rubbish";

/** Where every envelope of a peer arrives. Here it is decided who sent it, and whether it passes. */

const RECENT_ENVELOPE_CAP = 512;

/** The sealed envelopes handled last: the same one often comes on two ways. Nonces by id. */
const recent = perProfile(() => new Map<string, string>());

export const isEnvelopeAlreadyPersisted = (id: string, nonce?: string): boolean =>
  nonce === undefined ? recent().has(id) : recent().get(id) === nonce;

export function markEnvelopePersisted(id: string, nonce = ""): void {
  if (!id) return;
  const nonces = recent();
  nonces.set(id, nonce);
  const [oldest] = nonces.keys();
  if (nonces.size > RECENT_ENVELOPE_CAP && oldest !== undefined) nonces.delete(oldest);
}

export const resetEnvelopeDedupe = (): void => recent().clear();

/** One visit to the mailbox of the day. Gives how many envelopes were handled. */
export const drainMailboxNow = async (identity: Identity): Promise<number> =>
  MAILBOX_ENABLED ? fetchMailboxOverTor((envelope) => handleIncomingV2(envelope, identity)) : 0;

/** Nothing is read while the decoy is shown, nor for a profile that isn't the active one. */
async function receive(
  { secretKey }: Identity,
  work: (checkProfile: () => void) => Promise<ReceiveOutcome>,
): Promise<ReceiveOutcome> {
  return isDuress() ? "retry" : runForProfile(secretKey.slot, work);
}

/** Sealed envelopes in hand: at a start the same mail comes on two ways at once. */
const shareReceiving = sharedWork<ReceiveOutcome>();

/** Of one sender much may come at once. */
const shareLookUps = sharedWork<Contact | null>();
const shareKeyLookUps = sharedWork<string | null>();

/** For sealed envelopes, whichever way they came. */
export function handleIncomingV2(
  envelope: WireEnvelope,
  identity: Identity,
): Promise<ReceiveOutcome> {
  const key = [identity.orvelId, envelope.id, envelope.nonce].join(" ");
  return shareReceiving(key, () => receive(identity, () => takeSealed(envelope, identity)));
}

async function takeSealed(envelope: WireEnvelope, identity: Identity): Promise<ReceiveOutcome> {
  const { id, nonce } = envelope;
  if (isEnvelopeAlreadyPersisted(id, nonce)) return "persisted";
  const { opened, named } = await openSealed(envelope, identity);
  if (!opened) return judgeUnopened(envelope, identity, named);
  if (isForSomebodyElse(opened, identity)) return "dropped";
  const sender = await admit(opened);
  if (typeof sender === "string") return sender;
  const outcome = await decryptAndAppend(envelope, opened, sender, identity);
  if (outcome === "persisted") markEnvelopePersisted(id, nonce);
  return outcome;
}

/** The sender is `named` inside, so whom to look up is known only after a first try. */
async function openSealed(
  { ciphertext, nonce, epk = "" }: WireEnvelope,
  identity: Identity,
): Promise<{ opened: OpenedMessage | null; named: Contact | null }> {
  const { get, otherSigningKeys } = useContacts.getState();
  let from = "";
  const open = (signingKeyOf: (orvelId: string) => string | undefined) =>
    openEnvelopeV2(
      { ciphertext, nonce, epk },
      identity.secretKey,
      (orvelId) => {
        from = orvelId;
        const keyB64 = signingKeyOf(orvelId);
        return keyB64 ? tryFromB64(keyB64) : null;
      },
      relayNow(),
      { allowFirstContact: FEDERATION },
    );
  const shown = open((orvelId) => get(orvelId)?.signingPublicKeyB64);
  const isShown = get(from) !== undefined;
  const known = from ? await findPeer(from) : null;
  const named = known ?? (from && !shown ? await findForgotten(from, identity) : null);
  const opened = named && !isShown ? open(() => named.signingPublicKeyB64) : shown;
  if (opened || !named) return { opened, named };

  // No relay may have told one yet, or it has lied about the stored one.
  const missing = named.signingPublicKeyB64 ? null : await findMissingKey(named, identity);
  for (const other of [missing, otherSigningKeys[from], ...(await replacedSigningKeys(from))]) {
    if (!other) continue;
    const openedWithOther = open(() => other);
    if (openedWithOther) return { opened: { ...openedWithOther, tofuSigningKeyB64: other }, named };
  }
  return { opened, named };
}

/**
 * Somebody in a group of the user's, who has written to this phone before its storage went back to an
 * older copy. The relay knows who is in groups: asked for others, it would learn who writes to whom.
 * Fails without its answer.
 */
const findForgotten = (orvelId: string, identity: Identity): Promise<Contact | null> =>
  shareLookUps(`${identity.orvelId} ${orvelId}`, async () => {
    if ((await membershipsOf(orvelId)).length === 0) return null;
    return findMember(orvelId).catch((error: unknown) => {
      if (error instanceof UnreachableMemberError) return null;
      throw error;
    });
  });

/**
 * Of a contact whose code was read without a network: a code doesn't name it. Without an answer the envelope
 * stays, and its next delivery asks again.
 */
const findMissingKey = (contact: Contact, identity: Identity): Promise<string | null> =>
  tryForProfile(
    shareKeyLookUps(`${identity.orvelId} ${contact.orvelId}`, () => resolveSigningKey(contact)),
  );

/** The sender's contact, if need be one that isn't stored yet; or what becomes of the envelope. */
async function admit(opened: OpenedMessage): Promise<Contact | "dropped" | "retry"> {
  const contact = await findPeer(opened.from);
  if (contact?.blocked && !(await isInGroupWith(contact))) return "dropped";
  if (contact?.signingPublicKeyB64) return contact;
  if (!opened.fc || !opened.tofuSigningKeyB64) return contact ?? "retry";
  const introduced = introducedContact(opened);
  if (!introduced) return "dropped";
  if (!contact) return introduced;
  return contact.publicKeyB64 === introduced.publicKeyB64 ? contact : "dropped";
}

/** Then it may be a change of the group: nothing else of somebody blocked is read. */
const isInGroupWith = async ({ orvelId }: Contact): Promise<boolean> =>
  (await membershipsOf(orvelId)).length > 0;

/** For boxes, the user's own copies from other devices included. */
export const handleIncoming = (
  received: WireEnvelope,
  identity: Identity,
): Promise<ReceiveOutcome> =>
  receive(identity, async (checkProfile) => {
    // A box isn't signed, whatever the relay adds to it: what is read in one proves no signing key.
    const envelope: WireEnvelope = { ...received, epk: undefined };
    if (envelope.selfCopy && envelope.to === identity.orvelId) {
      await handleSelfCopy(envelope, identity);
      return "persisted";
    }
    const from = senderOf(envelope);
    const known = from ? await findPeer(from) : null;
    if (known?.blocked && !(await isInGroupWith(known))) return "dropped";
    const take = (inner: InnerMessage, contact: Contact) =>
      decryptAndAppend(envelope, inner, contact, identity);
    const own = known && openBox(envelope, known, identity);
    if (own) return take(own, known);

    // Anyone can send thousands of these, and each is tried with the keys of all contacts.
    await inTurn(locks.unopenedBoxes(), () => pause());
    checkProfile();
    const added = from && !known ? await addUnknown(from, envelope, identity) : null;
    const { contacts, isLoaded } = useContacts.getState();
    // The relay may have named the wrong one.
    const others = contacts.filter(
      ({ blocked, orvelId }) => !blocked && orvelId !== known?.orvelId,
    );
    for (const contact of isContact(added) ? [added, ...others] : others) {
      const inner = openBox(envelope, contact, identity);
      if (inner) return take(inner, contact);
    }
    if (added === "not_now") throw new Error("the sender can't be added now");
    if (!isLoaded) return "retry";
    return added === "has_not_written" ? "dropped" : judgeUnreadable(envelope);
  });

function senderOf({ from, senderPublicKeyB64 }: WireEnvelope): string | null {
  if (from || !senderPublicKeyB64) return from ? normalizeOrvelId(from) : null;
  try {
    return deriveOrvelId(fromB64(senderPublicKeyB64));
  } catch {
    return null;
  }
}

type NotAdded = "not_now" | "has_not_written" | "unknown";

const isContact = (added: Contact | NotAdded | null): added is Contact =>
  added !== null && typeof added === "object";

/** Only who has really written: the relay can name anyone. */
async function addUnknown(
  orvelId: string,
  envelope: WireEnvelope,
  identity: Identity,
): Promise<Contact | NotAdded> {
  const checkProfile = guardProfile();
  let hasWritten: boolean | null = null;
  const isWanted = (sender: Pick<Contact, "orvelId" | "publicKeyB64">) => {
    hasWritten = openBox(envelope, sender, identity)?.from === sender.orvelId;
    return hasWritten;
  };
  const { senderPublicKeyB64: publicKeyB64 } = envelope;
  const isNamed = publicKeyB64 !== undefined && keyMatchesOrvelId(publicKeyB64, orvelId);
  if (isNamed && !isWanted({ orvelId, publicKeyB64 })) return "has_not_written";
  try {
    return await useContacts.getState().addByOrvelId(orvelId, null, {
      pending: true,
      hidden: true, // until there is a message for the user, and not only for a group
      isWanted,
    });
  } catch (error) {
    checkProfile();
    if (hasWritten === false) return "has_not_written";
    return hasWritten || error instanceof NoAnswerError ? "not_now" : "unknown";
  }
}

/** Null when the box isn't from that contact. */
function openBox(
  { ciphertext, nonce }: WireEnvelope,
  { publicKeyB64 }: Pick<Contact, "publicKeyB64">,
  { secretKey }: Identity,
): InnerMessage | null {
  try {
    const box = { ciphertextB64: ciphertext, nonceB64: nonce };
    const inner = openEnvelope(box, fromB64(publicKeyB64), secretKey);
    return carriesMessage(inner) ? inner : null;
  } catch (error) {
    if (error instanceof VaultKeyUnavailableError) throw error;
    return null;
  }
}
