/**
 * A poll has the same id on all phones, since votes name it. All members read it, and could write something
 * of their own under it to a phone that the poll has yet to reach: so it tells whose it is.
 */

const POLL_ID = /^poll-([^-]+-[^-]+-[^-]+)-/;

/** `id`: a random one. */
export const pollIdOf = (authorId: string, id: string): string => `poll-${authorId}-${id}`;

/** Those of older apps don't tell. */
export function isPollOfOther(id: string, senderId: string): boolean {
  const [, authorId = senderId] = POLL_ID.exec(id) ?? [];
  return authorId !== senderId;
}
