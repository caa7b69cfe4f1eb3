import type { Preferences } from "./preferences";

/** What each setting is at first, what a backup does to it, and what the decoy shows of it. */

interface Row<Value> {
  default: Value;
  /**
   * What restoring a backup does to it: "kept" is this phone's own, and stands in no backup; "replaced"
   * takes the backup's value; "joined" takes what the phone has and the backup as well.
   */
  byRestore: "kept" | "replaced" | "joined";
  /**
   * What the decoy begins with: "default" where the value would give away real chats, "unseen" where
   * none of its screens or backups shows it. What is chosen there for a "shared_with_lock" holds on the
   * lock too, as long as the decoy was opened last.
   */
  inDecoy: CanNameChats<Value> extends true
    ? "default" | "unseen"
    : "default" | "shared" | "shared_with_lock";
}

/** As any list and free text can, and no choice between a few. */
type CanNameChats<Value> = Value extends object ? true : string extends Value ? true : false;

/** In the order of the stored record. */
export const PREFERENCE_ROWS = {
  readReceipts: { default: false, byRestore: "replaced", inDecoy: "shared" },
  typingIndicator: { default: false, byRestore: "replaced", inDecoy: "shared" },
  blockScreenshots: { default: true, byRestore: "replaced", inDecoy: "shared_with_lock" },
  requireGroupApproval: { default: false, byRestore: "replaced", inDecoy: "shared" },
  hideCallIp: { default: true, byRestore: "replaced", inDecoy: "shared" },
  callWakeService: { default: true, byRestore: "replaced", inDecoy: "shared_with_lock" },
  notifMaster: { default: true, byRestore: "replaced", inDecoy: "shared" },
  notifPreview: { default: false, byRestore: "replaced", inDecoy: "shared" },
  notifPreviewAsked: { default: false, byRestore: "kept", inDecoy: "shared" },
  notifSound: { default: true, byRestore: "replaced", inDecoy: "shared" },
  notifBadge: { default: true, byRestore: "replaced", inDecoy: "shared" },
  notifSummary: { default: false, byRestore: "replaced", inDecoy: "shared" },
  notifKeywords: {
    default: ["urgente", "multisig", "audit"],
    byRestore: "replaced",
    inDecoy: "default",
  },
  mutedChats: { default: [], byRestore: "joined", inDecoy: "default" },
  mutedChatsUntil: { default: {}, byRestore: "joined", inDecoy: "unseen" },
  mentionsOnlyChats: { default: [], byRestore: "joined", inDecoy: "default" },
  mutedChannels: { default: [], byRestore: "joined", inDecoy: "default" },
  leftGroupIds: { default: [], byRestore: "kept", inDecoy: "unseen" },
  appLockEnabled: { default: false, byRestore: "kept", inDecoy: "shared" },
  biometricsEnabled: { default: true, byRestore: "kept", inDecoy: "shared_with_lock" },
  lockTimeoutMin: { default: 0, byRestore: "kept", inDecoy: "shared" },
  hideRecents: { default: true, byRestore: "kept", inDecoy: "shared_with_lock" },
  photoVis: { default: "contacts", byRestore: "replaced", inDecoy: "shared" },
  language: { default: "en", byRestore: "replaced", inDecoy: "shared_with_lock" },
  themeDark: { default: true, byRestore: "replaced", inDecoy: "shared_with_lock" },
  isNamePending: { default: false, byRestore: "kept", inDecoy: "shared" },
  themeAutoMode: { default: false, byRestore: "replaced", inDecoy: "shared_with_lock" },
} satisfies { [Key in keyof Preferences]: Row<Preferences[Key]> };

type Rows = typeof PREFERENCE_ROWS;
export type JoinedPreference = {
  [Key in keyof Rows]: Rows[Key]["byRestore"] extends "joined" ? Key : never;
}[keyof Rows];

export const PREFERENCE_KEYS = Object.keys(PREFERENCE_ROWS) as (keyof Rows)[];

/** Of all settings, or of those alone that the decoy treats so. */
export const defaultsOf = (inDecoy?: Rows[keyof Rows]["inDecoy"]): Partial<Preferences> =>
  Object.fromEntries(
    PREFERENCE_KEYS.filter((key) => !inDecoy || PREFERENCE_ROWS[key].inDecoy === inDecoy).map(
      (key) => [key, PREFERENCE_ROWS[key].default],
    ),
  );
