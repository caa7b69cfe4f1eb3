/** One contact of the active profile. */
export interface Contact {
  orvelId: string;
  publicKeyB64: string;
  signingPublicKeyB64?: string;
  /** The last one under which a message of theirs could be read. A relay may have named the other. */
  provenSigningKeyB64?: string;
  /** The nickname, else the profile name, else the Orvel ID. */
  name: string;
  profileName?: string | null;
  nickname?: string | null;
  verified: boolean;
  addedAt: number;
  color?: string;
  avatarImage?: string | null;
  muted?: boolean;
  /** End of a timed mute; null for an open-ended one. */
  mutedUntil?: number | null;
  zeroTrust?: boolean;
  status?: string;
  blocked?: boolean;
  archived?: boolean;
  profile?: "personal" | "work";
  pinned?: boolean;
  lastSeenAt?: number;
  online?: boolean;
  hidden?: boolean;
  /** A message request that the user has not accepted yet. */
  pending?: boolean;
  /** The onion host of the contact's relay; null for the official one. */
  relayOnion?: string | null;
  caps?: string[] | null;
}
