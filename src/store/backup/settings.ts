/*
 * Merges the preferences of a backup into those of the phone. What can be restored is picked
 * first, then the stored preferences are loaded, and after that the mute lists are joined and all
 * of it goes to restoreFrom in one call.
 */
import { type Locale, SUPPORTED_LOCALES } from "@/types/locale";
import { isRecord, isText, isTime } from "@/utils/json";
import type { JoinedPreference } from "../preferenceRows";
import { type Preferences, usePreferences } from "../preferences";
import { restorablePreferences } from "./records";

type Joined = Pick<Preferences, JoinedPreference>;

const joined = (present: readonly string[], restored: unknown): string[] => [
  ...new Set([...present, ...(Array.isArray(restored) ? restored.filter(isText) : [])]),
];

/**
 * The phone's own stay as they are: it has them for all its profiles, and a backup is of one of them.
 */
function joinSettings(present: Joined, restored: Record<string, unknown>): Joined {
  const { mutedChats, mutedChatsUntil } = present;
  const until = isRecord(restored.mutedChatsUntil) ? restored.mutedChatsUntil : {};
  const all = joined(mutedChats, restored.mutedChats);
  // A chat that is already muted here takes its end from here, even if it has none; a newly added
  // one takes the backup's. With 5 here and 9 there, 5 stays.
  const ends = all.map((id) => [id, mutedChats.includes(id) ? mutedChatsUntil[id] : until[id]]);
  return {
    mutedChats: all,
    mutedChatsUntil: Object.fromEntries(ends.filter(([, end]) => isTime(end))),
    mentionsOnlyChats: joined(present.mentionsOnlyChats, restored.mentionsOnlyChats),
    mutedChannels: joined(present.mutedChannels, restored.mutedChannels),
  };
}

/** Null where the backup names none. */
export const languageOf = (preferences: unknown): Locale | null =>
  SUPPORTED_LOCALES.find((one) => isRecord(preferences) && one === preferences.language) ?? null;

export async function restoreSettings(preferences: unknown): Promise<void> {
  const settings = restorablePreferences(isRecord(preferences) ? preferences : null);
  if (Object.keys(settings).length === 0) return;
  const { hydrate, restoreFrom } = usePreferences.getState();
  await hydrate();
  const present = usePreferences.getState();
  // Lists that were never loaded would be joined as if the phone had muted nothing.
  if (!present.hydrated) throw new Error("the present settings can't be read");
  await restoreFrom({ ...settings, ...joinSettings(present, settings) });
}
