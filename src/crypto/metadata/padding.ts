import { fromUtf8, utf8 } from "@/utils/encoding";
import { parseRecord } from "@/utils/json";

const BUCKETS = [
  256, 512, 1024, 2048, 4096, 8192, 16384, 32768, 65536, 262144, 1048576, 4194304,
] as const;
const MIN_PADDING = 2;
const SPACE = 0x20;

/** What may stand in an inner record; anything else stays on this phone. */
const PERMITTED_KEYS: ReadonlySet<string> = new Set([
  "v",
  "from",
  "toKey",
  "id",
  "senderPubB64",
  "ratchet",
  "x3dh",
  "pad",
  "selfCopy",
  "deviceSync",
  "fc",
]);

/** No envelope will ever hold it. */
export class PayloadTooLargeError extends Error {
  override name = "PayloadTooLargeError";
}

/** The padded size of a JSON text of so many bytes. */
export function pickBucket(jsonLength: number): number {
  const bucket = BUCKETS.find((size) => jsonLength + MIN_PADDING <= size);
  if (bucket === undefined) {
    throw new PayloadTooLargeError(`payload too large: ${jsonLength} bytes`);
  }
  return bucket;
}

export function stripAndPad(record: object): Uint8Array {
  const permitted = Object.entries(record).filter(([key]) => PERMITTED_KEYS.has(key));
  const json = utf8(JSON.stringify(Object.fromEntries(permitted)));
  const padded = new Uint8Array(pickBucket(json.length)).fill(SPACE);
  padded.set(json);
  return padded;
}

export function unpad(padded: Uint8Array): Record<string, unknown> | null {
  const record = parseRecord(fromUtf8(padded));
  if (!record) return null;
  const { pad: _, ...rest } = record;
  return rest;
}
