import { toHex } from "@/utils/encoding";
import { nacl } from "./primitives";

/** A random UUID (version 4): the id of an envelope, a message or a job. */
export function randomUuid(): string {
  const bytes = nacl.randomBytes(16);
  const [version = 0, variant = 0] = [bytes[6], bytes[8]];
  bytes[6] = (version & 0x0f) | 0x40;
  bytes[8] = (variant & 0x3f) | 0x80;
  return toHex(bytes).replace(/^(.{8})(.{4})(.{4})(.{4})/, "$1-$2-$3-$4-");
}
