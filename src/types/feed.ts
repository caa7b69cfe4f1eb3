export type ChannelMediaKind = "image" | "audio" | "gif" | "sticker" | "video" | "file";

export interface ChannelPostMedia {
  kind: ChannelMediaKind;
  /** A blob reference. */
  uri: string;
  mime?: string;
  w?: number;
  h?: number;
  name?: string;
  durationMs?: number;
}

/** One post of a public channel, as a feed shows it. */
export interface FeedPost {
  /** The channel id, ":" and the sequence number. */
  id: string;
  from: string;
  body: string;
  senderName: string | null;
  media: ChannelPostMedia | null;
  ts: number;
  seqNum: number;
}

/** A post that was sent without knowing yet whether it has arrived. */
export interface SentPost {
  /** The same one when it is tried again. */
  key: string;
  /** Base64, one for each time that it was built. */
  postHashes: string[];
  hasArrived: boolean;
}

/** What follows the head and can't be read, as far as it was looked at. The next load goes on there. */
export interface PassedRows {
  /** The head's number then, or -1. */
  head: number;
  lastRow: number;
  /** That row was made for its place: no relay can invent one. */
  isSure: boolean;
  isFollowedByStranger: boolean;
  /** Whose posts could be read then. */
  signers: string;
  /** Since when rows are passed over, epoch ms. */
  since: number;
}

/** How far one profile has read a channel, and what it has sent there. */
export interface FeedProgress {
  head: { seqNum: number; postHashB64: string } | null;
  sent: SentPost[];
  passed?: PassedRows | null;
}
