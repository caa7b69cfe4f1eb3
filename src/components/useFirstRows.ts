import { useDeferredValue } from "react";

/** What a phone shows while its keyboard is open, and a few more. */
const FIRST_ROWS = 12;

/** For such a list. In screens: all rows that are drawn have to go with the next key. */
export const WINDOW_SIZE = 7;

/**
 * For a list that is searched: the first rows follow every key at once, all others in the moments
 * after it. A list that changes for other reasons stays as it is and where it is.
 */
export function useFirstRows<Row>(rows: readonly Row[], query: string): readonly Row[] {
  const settled = useDeferredValue(query);
  return settled === query ? rows : rows.slice(0, FIRST_ROWS);
}
