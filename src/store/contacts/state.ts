import type { StateCreator } from "zustand";
import type { Contact } from "@/types/contact";
import type { KeyActions } from "./keys";
import type { ListActions } from "./list";
import type { NewcomerActions } from "./newcomers";
import type { SettingActions } from "./settings";

interface ContactsData {
  /** As loaded the latest added first. */
  contacts: Contact[];
  loading: boolean;
  /** Whether a `hydrate` has ended, well or not. */
  isLoaded: boolean;
  /** Of the last `hydrate`. */
  error: string | null;
  /** Public keys that a relay gave in place of the stored ones, by Orvel ID. */
  changedKeys: Record<string, string>;
  /** The same for signing keys. One that opens a readable message was right. */
  otherSigningKeys: Record<string, string>;
  /** Whether the decoy's contacts are shown. They aren't loaded again: their changes aren't stored. */
  isDecoyLoaded: boolean;
}

export type ContactsState = ContactsData &
  ListActions &
  NewcomerActions &
  KeyActions &
  SettingActions;

export type ActionsCreator<Actions> = StateCreator<ContactsState, [], [], Actions>;

export const INITIAL_DATA: ContactsData = {
  contacts: [],
  loading: false,
  isLoaded: false,
  error: null,
  changedKeys: {},
  otherSigningKeys: {},
  isDecoyLoaded: false,
};

/** How a contact is kept that was removed and blocked: its messages are still dropped. */
export const REMOVED_AND_BLOCKED = { blocked: true, hidden: true, pinned: false, archived: false };

export const isRemovedAndBlocked = ({ blocked, hidden }: Contact): boolean =>
  Boolean(blocked && hidden);
