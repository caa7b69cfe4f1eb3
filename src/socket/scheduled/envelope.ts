import { encryptMessage } from "@/crypto/envelope";
import type { RatchetSession } from "@/crypto/ratchet";
import { loadRatchetSession } from "@/db/local";
import { runForProfile } from "@/db/profileWork";
import { findContact, zeroTrustBlocks } from "@/store/contacts";
import { useIdentity } from "@/store/identity";
import { useScheduledMessages } from "@/store/scheduledMessages";
import type { NewScheduledText } from "@/store/scheduledMessages/engineHooks";
import { fromB64 } from "@/utils/encoding";
import { parseRecord } from "@/utils/json";
import { isConnected, requestRelay } from "../relaySocket";
import { RefusedError } from "../sending/routes";
import { encryptInSession } from "../sending/transmit";

/**
 * The envelope that is made when a text is scheduled. It serves only where the sealed text can't be
 * opened when it is due: by then the recipient may have another session.
 */

/**
 * Most are never sent, and the recipient's phone sees a gap in their place: it holds back what
 * follows a large one.
 */
const MAX_WAITING = 10;

const countWaiting = (peerId: string): number =>
  useScheduledMessages
    .getState()
    .scheduled.filter(
      ({ status, recipientOrvelId, encryptedPayload }) =>
        status === "pending" && recipientOrvelId === peerId && encryptedPayload !== "",
    ).length;

/** Empty when many others wait. */
export const makeEnvelope = (text: NewScheduledText, id: string): Promise<string> =>
  runForProfile(text.identity.secretKey.slot, async () => {
    const { identity, recipientOrvelId: to, recipientPublicKeyB64, plaintext } = text;
    if (!(await loadRatchetSession(to)) && !isConnected()) {
      throw new Error("first_message_offline");
    }
    if (!(await findContact(to))) throw new Error("contact_not_found");
    if (zeroTrustBlocks(to)) throw new Error("zero_trust_blocked");
    if (countWaiting(to) >= MAX_WAITING) return "";

    const { displayName, avatarColor } = useIdentity.getState();
    const payload = JSON.stringify({
      type: "direct_msg",
      text: plaintext,
      senderName: displayName,
      senderColor: avatarColor,
      scheduled: true,
    });
    const encrypt = (session: RatchetSession) => {
      const { orvelId, secretKey } = identity;
      const recipientKey = fromB64(recipientPublicKeyB64);
      const { envelope, newState } = encryptMessage(
        payload,
        orvelId,
        recipientKey,
        secretKey,
        session,
      );
      const wire = { ciphertext: envelope.ciphertextB64, nonce: envelope.nonceB64 };
      return { event: "envelope" as const, wire, newState };
    };
    const { wire } = await encryptInSession(to, recipientPublicKeyB64, identity, encrypt);
    return JSON.stringify({ id, to, ...wire });
  });

/** Completes when the relay has it. */
export async function sendEnvelope(json: string): Promise<void> {
  const envelope = parseRecord(json);
  if (!envelope) throw new RefusedError("no_envelope");
  const { ok, error } = await requestRelay("envelope", envelope);
  if (!ok) throw new RefusedError(error || "send_failed");
}
