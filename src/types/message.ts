export const DELIVERY_STATUSES = ["pending", "sent", "delivered", "read", "failed"] as const;
export type DeliveryStatus = (typeof DELIVERY_STATUSES)[number];

export interface MessageAttachment {
  type: "image" | "video" | "audio" | "file";
  /** A blob reference or a local file. */
  uri: string;
  fileName?: string;
  mimeType?: string;
  width?: number;
  height?: number;
  /** Seconds. */
  duration?: number;
}

export interface Message {
  /** Also names the message on the wire, in receipts and in deletions. */
  id: string;
  /** The peer's Orvel ID, or a group's id. */
  chatId: string;
  direction: "in" | "out";
  body: string;
  createdAt: number;
  /**
   * "text", "direct_msg", "image", "video", "audio", "file", "view_once", "location", "poll", … Newer apps
   * may send others, which are kept as they came.
   */
  type?: string;
  mediaUri?: string | null;
  replyToId?: string | null;
  /** Reactor ids by emoji. */
  reactions?: Record<string, string[]>;
  starred?: boolean;
  deleted?: boolean;
  pinned?: boolean;
  deliveryStatus?: DeliveryStatus;
  expiresAt?: number | null;
  /** Of an own one: how long it is shown once a relay has it. Until then it has no end. */
  lifetimeMs?: number | null;
  /** Empty where they stayed behind: backups hold no files. */
  attachments?: MessageAttachment[] | null;
  senderId?: string | null;
}

/** Where a message that is sent once more stands in its writer's chat. The peer may have lost it. */
export interface FormerPlace {
  /** In relay time. */
  writtenAt: number;
  /** The writer's message before it, by the id that it has at the peer. */
  after: string | null;
  /** When that one was written, in relay time. Earlier versions don't tell. */
  afterWrittenAt?: number;
}

/** As it goes into a backup, and comes back. */
export interface KeptMessage extends Message {
  /** When its sender first sent it; it may stand under another time. Unset where nothing tells. */
  sentAt?: number;
  /** When the user wrote it, in relay time: the clock by which it stands may have been set since. */
  writtenAt?: number;
}

/** Of a peer. */
export interface ArrivingMessage extends Message {
  /** When the relay got it, in relay time: this phone's clock may be set until it is stored. */
  sentAt?: number;
  formerPlace?: FormerPlace | null;
}

/** What a chat list shows of the newest message of a chat. */
export type MessagePreview = Pick<
  Message,
  | "id"
  | "chatId"
  | "direction"
  | "senderId"
  | "body"
  | "createdAt"
  | "type"
  | "deleted"
  | "expiresAt"
>;
