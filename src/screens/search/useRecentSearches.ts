/*
 * Holds the recent searches as state and stores them on the device, showing a new one before it is
 * stored.
 */
import { useEffect, useState } from "react";
import { recentSearches, withNewest } from "./recentSearches";

export function useRecentSearches() {
  const [recents, setRecents] = useState<readonly string[]>([]);
  useEffect(() => {
    // A query remembered before this reading ends wins over what was read.
    recentSearches.read().then(
      (stored) => setRecents((newer) => (newer.length > 0 ? newer : stored)),
      () => {},
    );
  }, []);

  const remember = (text: string): void => {
    const query = text.trim();
    if (!query) return;
    setRecents((before) => withNewest(before, query)); // also where it can't be stored
    recentSearches.change((before) => withNewest(before, query)).then(setRecents, () => {});
  };
  return { recents, remember };
}
