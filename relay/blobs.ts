/*
 * Takes in encrypted media and gives it out again, from a map that the caller owns. An upload
 * needs a solved challenge and returns the id and token that a download has to show.
 */
import { randomBytes } from "node:crypto";
import type { Route } from "./http";
import { Refusal } from "./input";
import type { ProofOfWork } from "./proofOfWork";

/**
 * 32 days, or 2,764,800,000 ms.
 */
const BLOB_LIFETIME_MS = 32 * 86_400_000;
/** The app's 50 MiB and what their encryption adds. */
const MAX_BLOB_BYTES = 50 * (1 << 20) + 16;

export interface Blob {
  octets: Uint8Array;
  token: string;
  expiresAt: number;
}

/** Encrypted media. Whoever knows a blob's id and token may read it. */
export function blobRoutes(
  blobs: Map<string, Blob>,
  work: ProofOfWork,
  now: () => number,
): Route[] {
  return [
    { name: "GET /blob/challenge", handle: () => ({ status: 200, body: work.challenge() }) },
    {
      name: "POST /blob/upload",
      octets: true,
      maxBytes: MAX_BLOB_BYTES,
      handle: ({ query, body }) => {
        work.check(query.get("powChallenge"), query.get("powNonce"));
        // The cast relies on "octets: true" above.
        const octets = body as Uint8Array;
        if (octets.length === 0) throw new Refusal("empty_blob");
        const id = randomBytes(16).toString("hex");
        const token = randomBytes(16).toString("base64url");
        blobs.set(id, { octets, token, expiresAt: now() + BLOB_LIFETIME_MS });
        return { status: 200, body: { id, token } };
      },
    },
    {
      name: "GET /blob/download/:id",
      handle: ({ param, query }) => {
        const blob = blobs.get(param);
        // A wrong token gets the same answer as an unknown id, so it doesn't reveal that the blob
        // exists.
        if (!blob || blob.token !== query.get("t")) throw new Refusal("not_found", 404);
        if (blob.expiresAt > now()) return { status: 200, body: blob.octets };
        // Frees the media but keeps the entry, so that later requests still get 410 and not 404.
        blob.octets = new Uint8Array();
        throw new Refusal("expired", 410);
      },
    },
  ];
}
