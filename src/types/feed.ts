export interface FeedMedia {
  kind: string;
  /** A blob reference. */
  uri: string;
  mime?: string;
  w?: number;
  h?: number;
  durationMs?: number;
}

/** One post of a public channel, as a feed shows it. */
export interface FeedPost {
  /** The channel id, ":" and the sequence number. */
  id: string;
  from: string;
  body: string;
  senderName: string | null;
  media: FeedMedia | null;
  ts: number;
  seqNum: number;
}
