import type { Identity } from "@/crypto/identity";

/** "idle": no identity, or one that couldn't be loaded. */
export type IdentityStatus = "idle" | "loading" | "generating" | "ready";
/** Whether the home relay knows the identity. */
export type PublishStatus = "unknown" | "publishing" | "published" | "failed";

/** What contacts see. */
export interface OwnProfile {
  displayName: string;
  avatarColor: string;
  /** An absolute file address. */
  avatarImage: string | null;
  profileStatus: string;
}

export interface IdentityData extends OwnProfile {
  identity: Identity | null;
  status: IdentityStatus;
  /** The first `hydrate` has ended, well or not. */
  hydrated: boolean;
  error: string | null;
  publishStatus: PublishStatus;
  publishError: string | null;
  /** As it was when the last attempt was refused. */
  publishRetryAfterMs: number | null;
  /** Epoch ms; no registration is tried before. */
  publishCooldownUntilMs: number | null;
  activeSlotId: string;
  /** The first one is the primary slot. */
  slotsList: readonly string[];
}

interface IdentityActions {
  hydrate(): Promise<void>;
  /** Gives the slot's stored identity if there is one after all. */
  generate(): Promise<Identity>;
  /**
   * Deletes everything of every profile, whatever fails on the way, and leaves the phone as at its
   * first start: this is the whole wipe. False: something is left. Nothing of it shows, and the next
   * start or `generate` deletes the rest first. Never fails.
   */
  reset(): Promise<boolean>;
  updateProfile(
    displayName: string,
    avatarColor: string,
    avatarImage?: string | null,
  ): Promise<void>;
  updateStatus(profileStatus: string): Promise<void>;
  /** An automatic one shows how it went, but raises no alert. */
  retryPublish(force?: boolean, options?: { isAutomatic?: boolean }): Promise<void>;
  createSlot(): Promise<string>;
  /** Fails for a profile that doesn't open, and the one before goes on. */
  switchSlot(slot: string): Promise<void>;
  /** When it fails with something left, the profile is gone all the same: the next start erases the rest. */
  deleteSlot(slot: string): Promise<void>;
}

export type IdentityState = IdentityData & IdentityActions;

export const DEFAULT_AVATAR_COLOR = "#05b875";

export const NOT_PUBLISHED = {
  publishStatus: "unknown",
  publishError: null,
  publishRetryAfterMs: null,
} as const satisfies Partial<IdentityData>;

export const PUBLISHED = {
  ...NOT_PUBLISHED,
  publishStatus: "published",
} as const satisfies Partial<IdentityData>;

export const NO_IDENTITY: Omit<IdentityData, "hydrated"> = {
  identity: null,
  status: "idle",
  error: null,
  displayName: "you",
  avatarColor: DEFAULT_AVATAR_COLOR,
  avatarImage: null,
  profileStatus: "",
  ...NOT_PUBLISHED,
  publishCooldownUntilMs: null,
  activeSlotId: "self",
  slotsList: ["self"],
};
