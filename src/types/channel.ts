/** The public description of a channel, signed with the channel's key. */
export interface ChannelManifest {
  /** Base64 of 16 bytes, here and everywhere else. */
  channelId: string;
  salt: Uint8Array;
  channelEd25519Pub: Uint8Array;
  name: string;
  description: string;
  /** SHA-256 of the picture as it was uploaded. */
  avatarHash: Uint8Array | null;
  /** 0 to 3: see `CHANNEL_TYPES`. */
  channelType: number;
  createdAtHourMs: number;
  /** One more for each new version. */
  manifestSeq: number;
  contentKeyHash: Uint8Array | null;
  delegationsHash: Uint8Array;
  revokedHash: Uint8Array;
  /** -1: none. */
  pinnedPostSeq: number;
  discussionsEnabled: boolean;
}

export interface ChannelPost {
  /** The author's Orvel ID. */
  from: string;
  body: string;
  ts: number;
  seqNum: number;
  /** Of the post before it: this makes a channel's posts one chain. */
  prevHash: Uint8Array;
  ttlMs: number;
  attachmentsHash: Uint8Array;
}

/** A sealed post as the relay numbers it. */
export interface PostRow {
  seqNum: number;
  /** Both base64. */
  ciphertext: string;
  nonce: string;
}

/** A post on its way to the relay, which gives it its number. */
export type PostWire = Omit<PostRow, "seqNum">;
