import { updateStoredList } from "@/platform/secureStore/storedList";
import { isNumber, isRecord, isText } from "@/utils/json";

/** What the phone remembers of each profile, to show it while another one is active. */
export interface StoredProfile {
  slotId: string;
  /** "" when unknown. */
  orvelId: string;
  displayName: string;
  avatarColor: string;
  createdAt: number;
}

type Entries = readonly StoredProfile[];

const ITEM = "orvel.profiles.v1";

const isStoredProfile = (value: unknown): value is StoredProfile =>
  isRecord(value) &&
  [value.slotId, value.orvelId, value.displayName, value.avatarColor].every(isText) &&
  isNumber(value.createdAt);

export const updateProfileEntries = (
  change: (entries: Entries) => Entries | Promise<Entries>,
): Promise<Entries> => updateStoredList(ITEM, isStoredProfile, change);
