import type { Identity } from "@/crypto/identity";
import { previewFromPayload, sealNotifyPreview } from "@/crypto/notifyPreview";
import type { RatchetSession } from "@/crypto/ratchet";
import { randomUuid } from "@/crypto/uuid";
import { vault } from "@/crypto/vault";
import { perProfile } from "@/db/local";
import { runForProfile } from "@/db/profileWork";
import { loadToldMailboxes } from "@/net/mailboxList";
import { findContact } from "@/store/contacts";
import type { WireEnvelope } from "@/types/wire";
import { CAP_INNER_IDS, contactHasCap, notifyKeyFromCaps } from "@/utils/caps";
import { fromB64 } from "@/utils/encoding";
import { messageOf } from "@/utils/messageOf";
import { awaitClock } from "../connection/clockWatch";
import { getOrCreateSession, saveSessionState, withSessionLock } from "../sessions";
import { isGroupMessage, isProfileUpdate } from "./payload";
import {
  awaitMailboxRoute,
  buildOutgoingEnvelope,
  deliverEnvelope,
  hasMailbox,
  isMailboxOpen,
  NoMailboxError,
  OldTokenError,
  type OutgoingEnvelope,
  type RelayHints,
  type Route,
} from "./routes";

/** One payload on its way to one peer. */
export interface Transmission {
  /** The envelope's id: the same at every attempt, so that the peer takes it once. */
  id: string;
  recipientOrvelId: string;
  recipientPublicKeyB64: string;
  payload: string;
  hints?: RelayHints;
  /** Marks a box that opens a session. */
  marksOpening?: boolean;
  /** A profile, of which the peer's present phone may not hear by its name. */
  isUnasked?: boolean;
  /** A relay has had it before, maybe on another way. */
  isRepeat?: boolean;
  /** It has waited since before this start, and may have gone by name then. */
  isFromBefore?: boolean;
  /** Asked once the session is ours: what was read there meanwhile may have changed that. */
  isWanted?: () => Promise<boolean>;
  /** Also to somebody whose mailbox is known, if that can't be reached. */
  mayGoByName?: boolean;
}

/** The session with the peer couldn't be opened; any other message to it would fail as well. */
export class NoSessionError extends Error {}

export class NotWantedError extends Error {}

async function sessionWith(...peer: Parameters<typeof getOrCreateSession>) {
  try {
    return await getOrCreateSession(...peer);
  } catch (error) {
    throw new NoSessionError(messageOf(error));
  }
}

/** `build` encrypts. The advanced session is saved before anything leaves. */
export const encryptInSession = (
  peerId: string,
  peerPublicKeyB64: string,
  identity: Identity,
  build: (session: RatchetSession) => OutgoingEnvelope | Promise<OutgoingEnvelope>,
): Promise<OutgoingEnvelope & { isOpening: boolean }> =>
  withSessionLock(peerId, async (lock) => {
    const session = await sessionWith(peerId, peerPublicKeyB64, identity, lock);
    const isOpening = session.x3dhInit !== undefined;
    const envelope = await build(session);
    await saveSessionState(peerId, envelope.newState);
    return { ...envelope, isOpening };
  });

/** For some seconds at most: the mailbox that is named is the day's, and our own login may be under way. */
export const awaitWay = (peerId: string, identity: Identity): Promise<unknown> =>
  Promise.all([awaitMailboxRoute(peerId), awaitClock(identity)]);

/** Names and ids that a relay may have seen together, without saying so. */
const unansweredByName = perProfile(() => new Set<string>());

/**
 * Encrypts the payload in the peer's session, saves that, and hands the envelope over. Completes
 * when a relay has accepted it, with the way that it went. The connection is the active profile's, and
 * carries nothing that another one has written.
 */
export const encryptAndDeliver = (transmission: Transmission, identity: Identity): Promise<Route> =>
  runForProfile(identity.secretKey.slot, async (checkProfile) => {
    const { id, recipientOrvelId: peerId, payload, hints = {}, marksOpening } = transmission;
    const { isWanted = async () => true } = transmission;
    const peerKeyB64 = transmission.recipientPublicKeyB64;
    await awaitWay(peerId, identity);
    const isForMailbox = await goesToMailbox(transmission);
    const isOpen = isForMailbox && (await isMailboxOpen(peerId));
    checkProfile();
    const unanswered = unansweredByName();
    const named = `${peerId} ${id}`;
    const attempt = async (toMailbox: boolean): Promise<Route> => {
      // One id in a mailbox and by name would tell the relay whose mailbox that is. In a group a member
      // could tell it that of the others: all know from what their ids are made.
      const mayBeNamed = unanswered.has(named) || transmission.isFromBefore === true;
      const isElsewhere = toMailbox ? mayBeNamed : isForMailbox;
      const isTelling = isGroupMessage(payload) || isElsewhere || transmission.isRepeat === true;
      const mayDiffer = isTelling && (await readsInnerIds(peerId));
      const build = async (session: RatchetSession) => {
        if (!(await isWanted())) throw new NotWantedError();
        const peer = [peerId, fromB64(peerKeyB64)] as const;
        // A relay could give the envelope another id: the next text names this one, and it would show twice.
        return buildOutgoingEnvelope(payload, ...peer, identity, session, toMailbox, id);
      };
      const { isOpening, ...envelope } = await encryptInSession(
        peerId,
        peerKeyB64,
        identity,
        build,
      );
      const preview = await notifyPreviewField(payload, peerId, identity, hints.wakeHint);
      checkProfile();
      const allHints: RelayHints = {
        ...hints,
        ...preview,
        ...(marksOpening && isOpening && envelope.event === "envelope" && { init: true }),
      };
      const outerId = mayDiffer ? randomUuid() : id;
      if (!toMailbox && outerId === id) unanswered.add(named);
      const route = await deliverEnvelope(peerId, envelope, outerId, allHints);
      unanswered.delete(named);
      return route;
    };
    try {
      if (isForMailbox && !isOpen) throw new NoMailboxError("no_mailbox");
      return await attempt(isForMailbox);
    } catch (error) {
      checkProfile();
      const isOverdue = error instanceof NoMailboxError && transmission.mayGoByName;
      if (isOverdue || error instanceof OldTokenError) return attempt(false);
      throw error;
    }
  });

/**
 * A profile that was asked for doesn't: the peer may have another phone by now. Others only do where the
 * peer has listed its mailboxes, since its former contacts can empty those that come from a root.
 */
async function goesToMailbox({ payload, recipientOrvelId, isUnasked }: Transmission) {
  const isPossible =
    !isProfileUpdate(payload) ||
    (isUnasked === true && (await loadToldMailboxes(recipientOrvelId)).list !== null);
  return isPossible && hasMailbox(recipientOrvelId);
}

const readsInnerIds = async (peerId: string): Promise<boolean> =>
  contactHasCap(await findContact(peerId), CAP_INNER_IDS);

/** Lets the recipient's phone say who wrote before the app has run. */
export async function notifyPreviewField(
  payload: string,
  recipientOrvelId: string,
  identity: Identity,
  wakeHint?: WireEnvelope["wakeHint"],
): Promise<{ np?: string }> {
  if (wakeHint === "silent") return {};
  const key = notifyKeyFromCaps((await findContact(recipientOrvelId))?.caps);
  const preview = key && previewFromPayload(payload, identity.orvelId);
  if (!preview) return {};
  try {
    const sign = (bytes: Uint8Array) => vault.sign(identity.signingSecretKey, bytes);
    return { np: sealNotifyPreview(key, preview, sign) };
  } catch {
    return {};
  }
}
