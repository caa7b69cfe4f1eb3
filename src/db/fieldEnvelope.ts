import { nacl } from "@/crypto/primitives";
import { fromB64, fromUtf8, toB64, utf8 } from "@/utils/encoding";
import { messageOf } from "@/utils/messageOf";
import { getDbKey } from "./connection/keys";

/**
 * Sensitive columns are sealed a second time, under the key of the active profile's database:
 * "encv1:" and the JSON of {ct, n}. Text without the prefix is from before and reads as it is.
 */
const PREFIX = "encv1:";
const NONCE_BYTES = 24;

/** What the lenient reader gives for a field that it can't open; it counts as a missing value. */
export const DECRYPTION_ERROR = "[DECRYPTION_ERROR]";

class DecryptionError extends Error {
  override name = "DecryptionError";
  constructor(detail: "malformed envelope" | "authentication failed") {
    super(`decrypt failed: ${detail}`);
  }
}

export async function encryptBody(text: string): Promise<string> {
  try {
    const key = await getDbKey();
    const nonce = nacl.randomBytes(NONCE_BYTES);
    const sealed = nacl.secretbox(utf8(text), nonce, key);
    return PREFIX + JSON.stringify({ ct: toB64(sealed), n: toB64(nonce) });
  } catch (error) {
    throw new Error(`encryptBody: SecureStore unavailable — ${messageOf(error)}`);
  }
}

function parseEnvelope(json: string): { sealed: Uint8Array; nonce: Uint8Array } {
  let envelope: { ct: string; n: string };
  try {
    envelope = JSON.parse(json);
  } catch {
    throw new DecryptionError("malformed envelope");
  }
  return { sealed: fromB64(envelope.ct), nonce: fromB64(envelope.n) };
}

async function open(stored: string, key: Uint8Array): Promise<string> {
  const { sealed, nonce } = parseEnvelope(stored.slice(PREFIX.length));
  const opened = nacl.secretbox.open(sealed, nonce, key);
  if (!opened) throw new DecryptionError("authentication failed");
  return fromUtf8(opened);
}

/** `key`: of another profile's database, if it comes from there. */
function reader<Failed extends string | null>(failed: Failed) {
  async function read(stored: string, key?: Uint8Array): Promise<string | Failed>;
  async function read(stored: string | null, key?: Uint8Array): Promise<string | null>;
  async function read(stored: string | null, key?: Uint8Array): Promise<string | null> {
    try {
      return stored?.startsWith(PREFIX) ? await open(stored, key ?? (await getDbKey())) : stored;
    } catch {
      return failed;
    }
  }
  return read;
}

/** For content that is shown. */
export const decryptBody = reader<typeof DECRYPTION_ERROR>(DECRYPTION_ERROR);
/** For secrets and states, and wherever an unreadable value must count as missing. */
export const decryptSecretOrNull = reader<null>(null);
