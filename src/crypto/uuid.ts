import { toHex, utf8 } from "@/utils/encoding";
import { nacl, sha256 } from "./primitives";

function uuidFrom(bytes: Uint8Array): string {
  const [version = 0, variant = 0] = [bytes[6], bytes[8]];
  bytes[6] = (version & 0x0f) | 0x40;
  bytes[8] = (variant & 0x3f) | 0x80;
  return toHex(bytes).replace(/^(.{8})(.{4})(.{4})(.{4})/, "$1-$2-$3-$4-");
}

/** A random UUID (version 4): the id of an envelope, a message or a job. */
export const randomUuid = (): string => uuidFrom(nacl.randomBytes(16));

/** The same for the same text, and looks random to whoever doesn't know that. */
export const uuidOf = (text: string): string => uuidFrom(sha256(utf8(text)).slice(0, 16));
