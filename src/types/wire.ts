/** Names a relay by its onion host. The official relay is named by null. */
export interface RelayRef {
  onion: string;
}

/** What became of a received envelope. "retry" leaves it at the relay, to be delivered again. */
export type ReceiveOutcome = "persisted" | "dropped" | "retry";

/** Any envelope, as it travels between a phone and a relay. */
export interface WireEnvelope {
  /** The message's id, chosen by its sender. */
  id: string;
  /** An Orvel ID, or on mailbox lanes the recipient's mailbox of the day. */
  to: string;
  ciphertext: string;
  nonce: string;
  /** Of sealed envelopes only. */
  epk?: string;
  selfCopy?: true;

  // What the sender tells the relay, and nobody else
  deliveryToken?: string;
  /** Milliseconds from the message's creation to its expiry. */
  ephemeralTtl?: number;
  wakeHint?: "silent" | "call";
  /** A sealed notification preview. */
  np?: string;
  ring?: { callId: string; media: "audio" | "video" };
  /** A box that opens a session. */
  init?: true;
  pow?: { challenge: string; nonce: string };

  // What the relay adds; the first two never to a sealed envelope
  from?: string;
  senderPublicKeyB64?: string;
  /** By this phone's clock, as it is when the envelope arrives. */
  createdAt?: number;
  /** The same in relay time. */
  sentAt?: number;
}

/** A relay's answer to an envelope that was put into a mailbox. */
export interface MailboxAck {
  ok: boolean;
  /** True once the recipient's phone has it. */
  delivered?: boolean;
  /** "pow_required" comes with a challenge and its difficulty. */
  error?: string;
  challenge?: string;
  difficulty?: number;
}
