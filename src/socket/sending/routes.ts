import { MAILBOX_ENABLED, SEALED_TRANSPORT_VERSION } from "@/config";
import { forgetContactDeliveryToken, getContactDeliveryToken } from "@/crypto/deliveryToken";
import { encryptMessage, encryptMessageV2, type FirstContact } from "@/crypto/envelope";
import type { Identity } from "@/crypto/identity";
import type { RatchetSession } from "@/crypto/ratchet";
import { guardProfile } from "@/db/local";
import { sendViaForeignRelay } from "@/net/foreignRelays";
import { getHomeRelay, isForeign, resolveRelay } from "@/net/homeRelay";
import {
  getContactCurrentMailboxId,
  getContactMailboxRoot,
  getOwnMailboxRootB64,
} from "@/net/mailboxId";
import { hasRunOut, loadToldMailboxes } from "@/net/mailboxList";
import { NotReachedError } from "@/net/notReached";
import { relayNow } from "@/net/relayClock";
import { findPeer } from "@/store/contacts";
import type { Contact } from "@/types/contact";
import type { WireEnvelope } from "@/types/wire";
import { isMailboxAuthed, sendViaMailbox, waitForMailboxLogin } from "../mailboxSocket";
import { mayKnowMailboxes } from "../profile/ownProfile";
import { isConnected, requestRelay } from "../relaySocket";
import { isCallSignal, isProfileUpdate } from "./payload";

/**
 * Which form an envelope takes, and which way it goes: to a mailbox at the contact's own relay, to
 * one at ours, or through the relay socket.
 */

type EnvelopeEvent = "envelope" | "envelope:v2";
type EncryptedWire = Pick<WireEnvelope, "ciphertext" | "nonce" | "epk" | "deliveryToken">;

export interface OutgoingEnvelope {
  event: EnvelopeEvent;
  wire: EncryptedWire;
  /** To be saved before the envelope leaves. */
  newState: RatchetSession;
}

/** What the relay is told beside the envelope. */
export type RelayHints = Pick<WireEnvelope, "ephemeralTtl" | "wakeHint" | "np" | "ring" | "init">;

type EnvelopeForm = "sealed" | "sealed_with_token" | "box";

/**
 * The relay accepts a sealed envelope for a mailbox, or together with the recipient's token. That may
 * have changed for a peer that asks who we are, so a profile goes without.
 */
export function chooseForm(facts: {
  isForeign: boolean;
  isForMailbox: boolean;
  isProfile: boolean;
  hasToken: boolean;
  isOpening: boolean;
}): EnvelopeForm {
  if (facts.isForeign || facts.isForMailbox) return "sealed";
  const bearsToken = facts.hasToken && !facts.isProfile && !facts.isOpening;
  return bearsToken ? "sealed_with_token" : "box";
}

export type Route = "foreign_relay" | "mailbox" | "relay_socket";

export function chooseRoute(facts: {
  isForeign: boolean;
  event: EnvelopeEvent;
  hasToken: boolean;
}): Route {
  if (facts.isForeign) return "foreign_relay";
  return facts.event === "envelope:v2" && !facts.hasToken ? "mailbox" : "relay_socket";
}

/**
 * Only what comes to a mailbox wakes an app that is closed: whether one still has to be woken for what
 * went that way. Undefined for what needs no user, and for calls, which are over by then.
 */
export function needsWakeUp(
  route: Route,
  payload: string,
  wakeHint: RelayHints["wakeHint"],
): boolean | undefined {
  return wakeHint || isCallSignal(payload) ? undefined : route === "relay_socket";
}

/**
 * At our own relay. It doesn't learn who writes to whom there. Whoever hasn't opened the app for weeks has
 * none any more.
 */
export async function hasMailbox(recipientOrvelId: string): Promise<boolean> {
  const contact = await findPeer(recipientOrvelId);
  if (!MAILBOX_ENABLED || !contact || isForeign(contact)) return false;
  const { list } = await loadToldMailboxes(recipientOrvelId);
  return list ? !hasRunOut(list) : (await getContactMailboxRoot(recipientOrvelId)) !== null;
}

/** Of somebody who has one: whether an envelope can be put there now. */
export const isMailboxOpen = async (recipientOrvelId: string): Promise<boolean> =>
  isMailboxAuthed() && (await getContactCurrentMailboxId(recipientOrvelId, relayNow())) !== null;

/** Our own login may be under way. */
export async function awaitMailboxRoute(
  recipientOrvelId: string,
  patienceMs?: number,
): Promise<void> {
  if (isMailboxAuthed() || !(await hasMailbox(recipientOrvelId))) return;
  await waitForMailboxLogin(patienceMs);
}

/** Lets a recipient who doesn't know us add us, and answer. */
async function introduceOurselves(
  identity: Identity,
  contact: Contact | null,
): Promise<FirstContact> {
  const block = {
    ik: identity.publicKeyB64,
    relay: getHomeRelay()?.onion ?? null,
    root: mayKnowMailboxes(contact) ? await getOwnMailboxRootB64() : "",
  };
  return { block, senderSigningPublicKey: identity.signingPublicKey };
}

/**
 * Advances the session; the caller holds the peer's lock. `messageId`: to be told inside, as the
 * envelope may bear another one.
 */
export async function buildOutgoingEnvelope(
  payload: string,
  recipientOrvelId: string,
  recipientPublicKey: Uint8Array,
  identity: Identity,
  session: RatchetSession,
  isForMailbox: boolean,
  messageId?: string,
): Promise<OutgoingEnvelope> {
  const contact = await findPeer(recipientOrvelId);
  const isElsewhere = contact !== null && isForeign(contact);
  const needsToken = SEALED_TRANSPORT_VERSION === "v2" && !isElsewhere && !isForMailbox;
  const deliveryToken = needsToken ? await getContactDeliveryToken(recipientOrvelId) : null;
  const isOpening = session.x3dhInit !== undefined;
  const form = chooseForm({
    isForeign: isElsewhere,
    isForMailbox,
    isProfile: isProfileUpdate(payload),
    hasToken: Boolean(deliveryToken),
    isOpening,
  });
  const { orvelId, secretKey, signingSecretKey } = identity;

  if (form === "box") {
    const { envelope, newState } = encryptMessage(
      payload,
      orvelId,
      recipientPublicKey,
      secretKey,
      session,
      messageId,
    );
    const wire = { ciphertext: envelope.ciphertextB64, nonce: envelope.nonceB64 };
    return { event: "envelope", wire, newState };
  }
  const firstContact = isOpening ? await introduceOurselves(identity, contact) : undefined;
  const { wire, newState } = encryptMessageV2(
    payload,
    orvelId,
    recipientPublicKey,
    signingSecretKey,
    session,
    relayNow(),
    firstContact,
    messageId,
  );
  const token = form === "sealed_with_token" && deliveryToken ? { deliveryToken } : {};
  return { event: "envelope:v2", wire: { ...wire, ...token }, newState };
}

const toMailbox = (
  id: string,
  mailboxId: string,
  { ciphertext, nonce, epk }: EncryptedWire,
  { ephemeralTtl, wakeHint, np, ring }: RelayHints,
): WireEnvelope => ({
  id,
  to: mailboxId,
  ciphertext,
  nonce,
  epk,
  ...(ephemeralTtl && { ephemeralTtl }),
  ...(wakeHint && { wakeHint }),
  ...(np && { np }),
  ...(ring && { ring }),
});

/** A relay has answered, and doesn't take the envelope. */
export class RefusedError extends Error {}

/** The recipient's mailbox is known, but can't be reached now. It may have the envelope all the same. */
export class NoMailboxError extends Error {}

/** The recipient has a new phone. The old one's token is forgotten, and the next envelope goes without. */
export class OldTokenError extends RefusedError {}

/** Completes when the contact's relay has the envelope. */
async function deliverToForeignRelay(
  contact: Contact,
  event: EnvelopeEvent,
  wire: EncryptedWire,
  id: string,
  hints: RelayHints,
): Promise<void> {
  const checkProfile = guardProfile();
  const relay = resolveRelay(contact);
  if (!relay) throw new NotReachedError("foreign_relay_unknown");
  if (event !== "envelope:v2") throw new NotReachedError("foreign_contact_needs_sealed_v2");
  const mailboxId = await getContactCurrentMailboxId(contact.orvelId, relayNow(), true);
  checkProfile();
  if (!mailboxId) throw new NotReachedError("foreign_contact_mailbox_root_missing");
  const answer = await sendViaForeignRelay(relay, toMailbox(id, mailboxId, wire, hints));
  if (!answer) throw new Error("foreign_relay_unreachable");
  if (!answer.ok) throw new RefusedError(answer.error || "send_failed");
}

async function deliverToRelaySocket(
  recipientOrvelId: string,
  event: EnvelopeEvent,
  wire: EncryptedWire,
  id: string,
  hints: RelayHints,
): Promise<void> {
  if (!isConnected()) throw new Error("offline"); // lost while a mailbox was tried
  const answer = await requestRelay(event, { id, to: recipientOrvelId, ...wire, ...hints });
  if (answer.ok) return;
  if (wire.deliveryToken && answer.error === "bad_delivery_token") {
    await forgetContactDeliveryToken(recipientOrvelId, wire.deliveryToken);
    throw new OldTokenError(answer.error);
  }
  throw new RefusedError(answer.error || "send_failed");
}

/** Completes when a relay has accepted the envelope, with the way that it went. */
export async function deliverEnvelope(
  recipientOrvelId: string,
  { event, wire }: Pick<OutgoingEnvelope, "event" | "wire">,
  id: string,
  hints: RelayHints = {},
): Promise<Route> {
  const checkProfile = guardProfile();
  const contact = await findPeer(recipientOrvelId);
  checkProfile();
  const route = chooseRoute({
    isForeign: contact !== null && isForeign(contact),
    event,
    hasToken: wire.deliveryToken !== undefined,
  });
  if (route === "foreign_relay" && contact) {
    await deliverToForeignRelay(contact, event, wire, id, hints);
    return route;
  }
  if (route === "mailbox") {
    const mailboxId = await getContactCurrentMailboxId(recipientOrvelId, relayNow());
    checkProfile();
    if (!mailboxId) throw new NoMailboxError("no_mailbox");
    const answer = await sendViaMailbox(toMailbox(id, mailboxId, wire, hints));
    if (!answer?.ok) throw new NoMailboxError(answer?.error || "no_mailbox");
    return route;
  }
  await deliverToRelaySocket(recipientOrvelId, event, wire, id, hints);
  return route;
}
