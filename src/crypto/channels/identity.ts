import { toB64, tryFromB64 } from "@/utils/encoding";
import { parseRecord } from "@/utils/json";
import { nacl, sha256 } from "../primitives";
import { CHANNEL_ID_BYTES, labelled } from "./bytes";

const KEY_BYTES = 32;
const SALT_BYTES = 16;

interface ChannelIdentity {
  channelId: string;
  channelEd25519Pub: Uint8Array;
  /** Signs the manifest and all that the owner does. */
  channelEd25519Secret: Uint8Array;
  salt: Uint8Array;
}

/** A channel is named after its key, so that nobody can serve another channel under its id. */
export function deriveChannelId(channelEd25519Pub: Uint8Array, salt: Uint8Array): string {
  if (channelEd25519Pub.length !== KEY_BYTES) {
    throw new Error("deriveChannelId: invalid public key length");
  }
  if (salt.length !== SALT_BYTES) throw new Error("deriveChannelId: salt must be 16 bytes");
  const digest = sha256(labelled("CHANNEL_ID", channelEd25519Pub, salt));
  return toB64(digest.subarray(0, CHANNEL_ID_BYTES));
}

export function generateChannelIdentity(): ChannelIdentity {
  const { publicKey, secretKey } = nacl.sign.keyPair();
  const salt = nacl.randomBytes(SALT_BYTES);
  return {
    channelId: deriveChannelId(publicKey, salt),
    channelEd25519Pub: publicKey,
    channelEd25519Secret: secretKey,
    salt,
  };
}

/** Of a manifest whose signature needn't hold. Null unless its id belongs to its key. */
export function extractChannelSignerPub(manifestJson: string): Uint8Array | null {
  const { channelId, channelEd25519Pub, salt } = parseRecord(manifestJson) ?? {};
  const publicKey = tryFromB64(channelEd25519Pub, KEY_BYTES);
  const saltBytes = tryFromB64(salt, SALT_BYTES);
  if (!publicKey || !saltBytes) return null;
  return deriveChannelId(publicKey, saltBytes) === channelId ? publicKey : null;
}
