import { pause } from "@/platform/time/pause";
import { fromB64, fromUtf8, toB64, tryFromB64, utf8 } from "@/utils/encoding";
import { isText, parseRecord } from "@/utils/json";
import { openForeignBox } from "./foreignBox";
import { hkdfSHA256, hmacSHA256, nacl } from "./primitives";
import { type VaultKey, vault } from "./vault";

/**
 * A group member's sender key: a hash chain that every member can follow. Members hand each other
 * theirs, but no message is encrypted with one: each goes through the session with its recipient.
 */

export interface SenderKeyState {
  chainKey: Uint8Array;
  /** Steps taken. */
  iteration: number;
}

/** A sender key on its way to one member. */
interface SenderKeyDistribution {
  /** The group's id. */
  channelId: string;
  iteration: number;
  ciphertextB64: string;
  nonceB64: string;
  orvelId?: string;
}

const MAX_SENDERKEY_SKIP = 2000;
const SEAL_CHUNK_SIZE = 32;
export const SENDER_KEY_BYTES = 32;
const STEP_LABEL = utf8("Corvane-SenderKey-Ratchet");
const MESSAGE_KEY_LABEL = "Corvane-SenderKey-MessageKey";

/** Beyond the safe integers a step leads nowhere. */
const isIteration = (value: unknown): value is number =>
  Number.isSafeInteger(value) && Number(value) >= 0;

export const generateSenderKey = (): SenderKeyState => ({
  chainKey: nacl.randomBytes(SENDER_KEY_BYTES),
  iteration: 0,
});

export const ratchetSenderKey = ({ chainKey, iteration }: SenderKeyState): SenderKeyState => ({
  chainKey: hmacSHA256(chainKey, STEP_LABEL),
  iteration: iteration + 1,
});

/** Null when the target lies behind the state or too far ahead. */
export function advanceSenderKeyTo(state: SenderKeyState, target: number): SenderKeyState | null {
  if (!isIteration(state.iteration) || !isIteration(target)) return null;
  const steps = target - state.iteration;
  if (steps < 0 || steps > MAX_SENDERKEY_SKIP) return null;
  let current = state;
  while (current.iteration < target) {
    const next = ratchetSenderKey(current);
    if (current !== state) current.chainKey.fill(0);
    current = next;
  }
  return current;
}

export const deriveMessageKey = ({ chainKey }: SenderKeyState): Uint8Array =>
  hkdfSHA256(chainKey, undefined, MESSAGE_KEY_LABEL, SENDER_KEY_BYTES);

export function encryptChannelMessage(
  text: string,
  state: SenderKeyState,
): { ciphertextB64: string; nonceB64: string; newSenderKey: SenderKeyState } {
  const nonce = nacl.randomBytes(nacl.secretbox.nonceLength);
  const key = deriveMessageKey(state);
  try {
    const ciphertext = nacl.secretbox(utf8(text), nonce, key);
    return {
      ciphertextB64: toB64(ciphertext),
      nonceB64: toB64(nonce),
      newSenderKey: ratchetSenderKey(state),
    };
  } finally {
    key.fill(0);
  }
}

/** `state` is the one that the message was encrypted with. */
export function decryptChannelMessage(
  ciphertextB64: string,
  nonceB64: string,
  state: SenderKeyState,
): string {
  const nonce = fromB64(nonceB64);
  if (nonce.length !== nacl.secretbox.nonceLength) {
    throw new Error("decryptChannelMessage: invalid nonce length");
  }
  const key = deriveMessageKey(state);
  try {
    const plaintext = nacl.secretbox.open(fromB64(ciphertextB64), nonce, key);
    if (!plaintext) throw new Error("decryptChannelMessage: MAC verification failed");
    return fromUtf8(plaintext);
  } finally {
    key.fill(0);
  }
}

export function sealSenderKeyFor(
  { chainKey, iteration }: SenderKeyState,
  groupId: string,
  senderOrvelId: string,
  recipientPublicKeyB64: string,
  secretKey: VaultKey,
): SenderKeyDistribution {
  const nonce = nacl.randomBytes(nacl.box.nonceLength);
  const plaintext = utf8(
    JSON.stringify({ chainKeyB64: toB64(chainKey), iteration, senderOrvelId }),
  );
  try {
    const ciphertext = vault.box(secretKey, plaintext, nonce, fromB64(recipientPublicKeyB64));
    return {
      channelId: groupId,
      iteration,
      ciphertextB64: toB64(ciphertext),
      nonceB64: toB64(nonce),
    };
  } finally {
    plaintext.fill(0);
  }
}

/** Lets other work run between one chunk of recipients and the next. */
export async function sealSenderKeyForRecipients(
  state: SenderKeyState,
  groupId: string,
  senderOrvelId: string,
  secretKey: VaultKey,
  recipients: readonly { orvelId: string; publicKeyB64: string }[],
): Promise<(SenderKeyDistribution & { orvelId: string })[]> {
  const sealed: (SenderKeyDistribution & { orvelId: string })[] = [];
  for (const { orvelId, publicKeyB64 } of recipients) {
    if (sealed.length > 0 && sealed.length % SEAL_CHUNK_SIZE === 0) {
      await pause();
    }
    const distribution = sealSenderKeyFor(state, groupId, senderOrvelId, publicKeyB64, secretKey);
    sealed.push({ ...distribution, orvelId });
  }
  return sealed;
}

/** Null when it isn't that sender's, or isn't a sender key. */
export function openSenderKeyDistribution(
  { ciphertextB64, nonceB64 }: Pick<SenderKeyDistribution, "ciphertextB64" | "nonceB64">,
  secretKey: VaultKey,
  senderPublicKeyB64: string,
): { senderKey: SenderKeyState; senderOrvelId: string } | null {
  const plaintext = openForeignBox(secretKey, ciphertextB64, nonceB64, senderPublicKeyB64);
  const fields = plaintext && parseRecord(fromUtf8(plaintext));
  const { chainKeyB64, iteration, senderOrvelId } = fields ?? {};
  const chainKey = tryFromB64(chainKeyB64, SENDER_KEY_BYTES);
  if (!chainKey || !isIteration(iteration) || !isText(senderOrvelId) || !senderOrvelId) return null;
  return { senderKey: { chainKey, iteration }, senderOrvelId };
}
