import { nacl } from "@/crypto/primitives";
import { randomUuid } from "@/crypto/uuid";
import {
  buildOutgoingEnvelope,
  deliverEnvelope,
  type OutgoingEnvelope,
} from "@/socket/sending/routes";
import { encryptInSession } from "@/socket/sending/transmit";
import { endSessions } from "@/socket/sessions";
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
  const envelopes: OutgoingEnvelope[] = [];
  const encrypt = (some: readonly object[]) =>
    encryptInSession(orvelId, publicKeyB64, identity, async (session) => {
      const key = fromB64(publicKeyB64);
      for (const payload of some) {
        const text = JSON.stringify(payload);
        envelopes.push(await buildOutgoingEnvelope(text, orvelId, key, identity, session, true));
      }
      return envelopes.at(-1) as OutgoingEnvelope;
    });
  if (!inNewSessions) await encrypt(payloads);
  for (const payload of inNewSessions ? payloads : []) {
    await endSessions(orvelId);
    await encrypt([payload]);
  }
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
