import { deviceList } from "@/store/deviceList";
import { isText } from "@/utils/json";

const MAX_RECENTS = 8;

/** What was searched for before, the latest first. */
export const recentSearches = deviceList("__orvel_search_recents__", isText);

export const withNewest = (recents: readonly string[], query: string): readonly string[] =>
  [query, ...recents.filter((one) => one !== query)].slice(0, MAX_RECENTS);
