import { nacl } from "@/crypto/primitives";
import { randomUuid } from "@/crypto/uuid";
import { deleteAllSessions } from "@/db/local";
import {
  buildOutgoingEnvelope,
  deliverEnvelope,
  type OutgoingEnvelope,
} from "@/socket/sending/routes";
import { getOrCreateSession, saveSessionState, withSessionLock } from "@/socket/sessions";
import { findPeer } from "@/store/contacts";
import { useIdentity } from "@/store/identity";
import { fromB64, toB64 } from "@/utils/encoding";

/** As a modified app can: all at once, if it likes each in a session of its own. Gives their ids. */
export async function flood(
  orvelId: string,
  payloads: readonly object[],
  { inNewSessions = false } = {},
): Promise<string[]> {
  const { identity } = useIdentity.getState();
  const contact = await findPeer(orvelId);
  if (!identity || !contact) throw new Error(`no identity, or no contact ${orvelId}`);
  const { publicKeyB64 } = contact;
  const peer = [orvelId, fromB64(publicKeyB64), identity] as const;
  const envelopes: OutgoingEnvelope[] = [];
  // Nothing else of hers is written in these sessions: read first, it would use them up.
  await withSessionLock(orvelId, async (lock) => {
    for (const payload of payloads) {
      if (inNewSessions) await deleteAllSessions(orvelId);
      const session = await getOrCreateSession(orvelId, publicKeyB64, identity, lock);
      const envelope = await buildOutgoingEnvelope(JSON.stringify(payload), ...peer, session, true);
      await saveSessionState(orvelId, envelope.newState);
      envelopes.push(envelope);
    }
    if (inNewSessions) await deleteAllSessions(orvelId);
  });
  const ids = envelopes.map(() => randomUuid());
  await Promise.all(envelopes.map((one, i) => deliverEnvelope(orvelId, one, ids[i] ?? "")));
  return ids;
}

/** Random bytes for that person's mailbox. Gives their ids. */
export async function sendRubbish(
  orvelId: string,
  { count, bytes }: { count: number; bytes: number },
): Promise<string[]> {
  const ids = Array.from({ length: count }, randomUuid);
  for (const id of ids) {
    const ciphertext = toB64(new Uint8Array(bytes).fill(Math.random() * 256));
    const [nonce, epk] = [24, 32].map((length) => toB64(nacl.randomBytes(length)));
    const wire = { ciphertext, nonce: nonce ?? "", epk };
    await deliverEnvelope(orvelId, { event: "envelope:v2", wire }, id);
  }
  return ids;
}
