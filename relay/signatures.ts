import { createHash } from "node:crypto";
import sodium from "libsodium-wrappers-sumo";
import { fromB64, toB64, utf8 } from "@/utils/encoding";
import { bytesOf, type Fields, numberOf, Refusal, textOf } from "./input";

const SIGNED_WINDOW_MS = 30_000;
const MAILBOX_ID_BYTES = 16;

export const sha256 = (data: string | Uint8Array): Uint8Array =>
  new Uint8Array(createHash("sha256").update(data).digest());

/** `fields[name]` must be the key's signature of the message. */
export function checkSignature(
  fields: Fields,
  name: string,
  message: Uint8Array,
  publicKey: Uint8Array,
): void {
  if (!sodium.crypto_sign_verify_detached(bytesOf(fields, name, 64), message, publicKey)) {
    throw new Refusal("bad_signature", 401);
  }
}

/** A request that an identity signed for one purpose and the present half minute. */
export function checkSignedRequest(
  fields: Fields,
  orvelId: string,
  purpose: "prekeys" | "delete" | "turn",
  signingPublicKeyB64: string,
  now: number,
): void {
  const signedWindow = Math.floor(numberOf(fields, "ts") / SIGNED_WINDOW_MS);
  if (Math.abs(signedWindow - Math.floor(now / SIGNED_WINDOW_MS)) > 1) {
    throw new Refusal("stale_signature", 401, { now }); // for phones whose clock is wrong
  }
  const message = utf8(`${orvelId}:${purpose}:${signedWindow}`);
  checkSignature(fields, "sig", message, fromB64(signingPublicKeyB64));
}

export interface MailboxClaim {
  mailboxId: string;
  signPublicKey: Uint8Array;
}

/** A mailbox is named by its key, so that nobody can claim another one's. */
export function mailboxClaimOf(fields: Fields): MailboxClaim {
  const mailboxId = textOf(fields, "mailboxId");
  const signPublicKey = bytesOf(fields, "mailboxSignPubKey", 32);
  if (toB64(sha256(signPublicKey).subarray(0, MAILBOX_ID_BYTES)) !== mailboxId) {
    throw new Refusal("forged_mailbox_id", 403);
  }
  return { mailboxId, signPublicKey };
}
