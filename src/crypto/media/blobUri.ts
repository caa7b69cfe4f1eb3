import { normalizeOnion } from "@/net/relay";

/** Names an encrypted file at a relay, together with its key: "blob:<id>:<key>:<nonce>…" */
export interface BlobRef {
  id: string;
  /** Not checked until the file is opened. */
  keyB64: string;
  nonceB64: string;
  /** Lets its holder download the blob; empty when the relay gave none. */
  token: string;
  /** The onion host of the relay that has it; null where the reference names none. */
  host: string | null;
}

/** Ids become file names. */
const BLOB_ID = /^[A-Za-z0-9_-]{1,64}$/;

export const isBlobId = (value: unknown): value is string =>
  typeof value === "string" && BLOB_ID.test(value);

export function parseBlobUri(text: string): BlobRef | null {
  const [scheme, id, keyB64, nonceB64, token = "", named, ...rest] = text.split(":");
  if (scheme !== "blob" || !isBlobId(id) || keyB64 === undefined || nonceB64 === undefined) {
    return null;
  }
  const host = normalizeOnion(named);
  if (rest.length > 0 || (named !== undefined && !host)) return null;
  return { id, keyB64, nonceB64, token, host };
}

/** What its files are called on this phone. Every relay gives ids of its own, and may give any. */
export const blobFileName = ({ id, host }: Pick<BlobRef, "id" | "host">): string =>
  host ? `${id}@${host}` : id;

/** A host says nothing without a token. */
export const formatBlobUri = (
  id: string,
  keyB64: string,
  nonceB64: string,
  token?: string | null,
  host?: string | null,
): string =>
  ["blob", id, keyB64, nonceB64, ...(token ? [token, ...(host ? [host] : [])] : [])].join(":");
