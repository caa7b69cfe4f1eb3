import type { Identity } from "@/crypto/identity";
import { previewFromPayload, sealNotifyPreview } from "@/crypto/notifyPreview";
import { vault } from "@/crypto/vault";
import { findContact } from "@/store/contacts";
import type { WireEnvelope } from "@/types/wire";
import { fromB64 } from "@/utils/encoding";
import { notifyKeyFromCaps } from "./caps";
import { buildOutgoingEnvelope, deliverEnvelope, type RelayHints } from "./routes";
import {
  getOrCreateSession,
  type LockContext,
  saveSessionState,
  withSessionLock,
} from "./sessions";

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
}

/** The session with the peer couldn't be opened; any other message to it would fail as well. */
export class NoSessionError extends Error {}

async function sessionWith(
  { recipientOrvelId, recipientPublicKeyB64 }: Transmission,
  identity: Identity,
  lock: LockContext,
) {
  try {
    return await getOrCreateSession(recipientOrvelId, recipientPublicKeyB64, identity, lock);
  } catch (error) {
    throw new NoSessionError(error instanceof Error ? error.message : String(error));
  }
}

/**
 * Encrypts the payload in the peer's session, saves that, and hands the envelope over. Completes
 * when a relay has accepted it.
 */
export async function transmit(
  transmission: Transmission,
  identity: Identity,
  context?: LockContext,
): Promise<void> {
  const { id, recipientOrvelId, recipientPublicKeyB64, payload, hints = {} } = transmission;
  const encrypt = async (lock: LockContext) => {
    const session = await sessionWith(transmission, identity, lock);
    const isOpening = session.x3dhInit !== undefined;
    const envelope = await buildOutgoingEnvelope(
      payload,
      recipientOrvelId,
      fromB64(recipientPublicKeyB64),
      identity,
      session,
    );
    await saveSessionState(recipientOrvelId, envelope.newState);
    return { ...envelope, isOpening };
  };
  const envelope = await withSessionLock(recipientOrvelId, encrypt, context);
  const { wakeHint } = hints;
  const preview = await notifyPreviewField(payload, recipientOrvelId, identity, wakeHint);
  const marksOpening =
    transmission.marksOpening && envelope.isOpening && envelope.event === "envelope";
  await deliverEnvelope(recipientOrvelId, envelope, id, {
    ...hints,
    ...preview,
    ...(marksOpening && { init: true }),
  });
}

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
