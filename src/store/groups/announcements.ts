import type { Identity } from "@/crypto/identity";
import type { JobBatch } from "@/db/local";
import { hook } from "@/runtime/hook";
import type { Group } from "@/types/group";

/** What the engine does for the groups. */

export type Announcement =
  /** `alsoTo`: people who have just been removed. `onlyTo`: in place of all. */
  | { kind: "metadata"; alsoTo?: readonly string[]; onlyTo?: readonly string[] }
  | { kind: "left" }
  | { kind: "dissolved" };

/** What tells the others, to be stored with the change itself. */
export const announcementOf = hook<
  (identity: Identity, group: Group, announcement: Announcement) => Promise<JobBatch | null>
>(async () => null);

/** Doesn't wait for the network. */
export const sendAnnouncements = hook<(identity: Identity) => void>(() => {});

/** The next message to the group carries its picture again. */
export const forgetPictureSent = hook<(groupId: string) => void>(() => {});

/** Another group may have waited for its ID. */
export const groupIsGone = hook<(groupId: string) => void>(() => {});

/** Gives those who are left new keys. */
export const rekeyAfterRemoval = hook<
  (identity: Identity, groupId: string, remaining: readonly string[]) => Promise<void>
>(async () => {});
