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
  /** The same for the same post: after the relay has lost one, another can get its number. */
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
  /** Of the first try; earlier versions didn't keep it. */
  ts?: number;
  /** Base64, one for each time that it was built. Once it has arrived, that of the one that has. */
  postHashes: string[];
  hasArrived: boolean;
  /** Where it has arrived. Earlier versions didn't keep it. */
  seqNum?: number;
}

export interface PostMark {
  seqNum: number;
  postHashB64: string;
}

export interface RowMark {
  seqNum: number;
  rowHashB64: string;
  /** So much stands between the head and it. */
  bytes: number;
}

/** How far one profile has read a channel, and what it has sent there. */
export interface FeedProgress {
  /** The newest row in its place, whoever has written it. */
  head: PostMark | null;
  /** The head from before the channel is read anew. */
  formerHead: PostMark | null;
  /** The head when the channel had last been read anew: what comes before it was right. */
  checkedHead: PostMark | null;
  /** When it had last been read anew from its first row, epoch ms. */
  checkedAt: number;
  /** The last row that was looked at, if it stands behind the head. */
  last: RowMark | null;
  /** The newest row behind the head that carries its number but names another one: its hash. */
  stray: string | null;
  /** The one that meant nothing when the channel was read anew. */
  harmlessStray: string | null;
  sent: SentPost[];
  /** Orvel IDs of authors who aren't known here: the first ones, and the newest. */
  strangers: string[];
  /** Posts that haven't come again since the channel is read anew. */
  awaited: string[];
  /** Posts that the relay doesn't have any more. */
  lost: string[];
  /** By the owner. */
  deleted: { id: string; seqNum: number }[];
  /** When the channel was last read anew because of what any member can fake, epoch ms. */
  doubtedAt: number;
}
