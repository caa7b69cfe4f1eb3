import type { PostRow } from "@/types/channel";
import { Refusal } from "../input";

/** An application to a channel, which names the key that the answer is sealed for. */
export interface Application {
  joinEpk: string;
  createdAt: number;
  /** The owner's answer; null until there is one. */
  envelope: string | null;
}

export interface Channel {
  id: string;
  publicKey: Uint8Array;
  /** The newest one, as the owner has signed it. */
  manifest: string;
  manifestSeq: number;
  deliveryTokenHash: string;
  contentKeyEnvelope: string;
  avatar: { blobId: string; octets: Uint8Array } | null;
  /** Each stands at its number. */
  posts: PostRow[];
  /** What the owner has signed, for those who were away; each thing once. */
  signed: Map<string, { event: string; payload: object }>;
  banned: Set<string>;
  isDeleted: boolean;
  /** The Orvel IDs that hear of what happens. */
  followers: Set<string>;
  /** The newest of each identity. */
  applications: Map<string, Application>;
}

export const PAGE_POSTS = 200;
const PAGE_BYTES = 1 << 20;

/** The posts after a number, as many as go into one answer. */
export function pageAfter({ posts }: Channel, seqNum: number, maxPosts: number): PostRow[] {
  const page: PostRow[] = [];
  let bytes = 0;
  for (const post of posts.slice(seqNum + 1, seqNum + 1 + maxPosts)) {
    bytes += post.ciphertext.length;
    if (bytes > PAGE_BYTES && page.length > 0) break;
    page.push(post);
  }
  return page;
}

export function needSignature(isValid: boolean): void {
  if (!isValid) throw new Refusal("bad_signature", 401);
}

/** An applicant may ask for the answer as another of its identities. */
export const applicationOf = ({ applications }: Channel, joinEpk: string) =>
  [...applications].find(([, application]) => application.joinEpk === joinEpk);
