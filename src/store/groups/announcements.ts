import type { Identity } from "@/crypto/identity";
import type { JobBatch } from "@/db/local";
import { hook } from "@/runtime/hook";
import type { Group } from "@/types/group";
import type { Governed } from "./roles";

/** What the engine does for the groups. */

/** Whoever isn't in the group is told that, and nothing else of it. */
export interface Readers {
  /**
   * Whom the user removes with this very change. They still get the list, for older apps take the name from
   * whatever comes: it says nothing that they didn't know.
   */
  removes?: readonly string[];
  alsoTo?: readonly string[];
  /** In place of all. */
  onlyTo?: readonly string[];
  /** In the group as far as this phone knows, and out by the word of somebody who can't decide it. */
  doubted?: readonly string[];
  /** By which somebody outside goes: they are told which of these still hold. */
  knownRoles?: Governed | null;
}

export type Announcement =
  ({ kind: "metadata" } & Readers) | { kind: "left" } | { kind: "dissolved" };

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
