import type { Contact } from "@/types/contact";

/** Anybody can take the name of somebody else: then only their Orvel IDs tell them apart. */

/** Accents, blanks, and other characters that aren't seen. */
const UNSEEN = /[\s\p{M}\p{Cc}\p{Cf}\u115f\u1160\u2800]+/gu;

const asRead = (name: string): string => name.normalize("NFKD").replace(UNSEEN, "").toLowerCase();

/** Within a name it would pass for the one that is shown beside it. */
const ORVEL_ID = /\w{3}\p{Pd}\w{4}\p{Pd}\w{4}/u;

function idsByName(contacts: readonly Contact[]): Map<string, string[]> {
  const found = new Map<string, string[]>();
  for (const { name, orvelId } of contacts) {
    const key = asRead(name);
    found.set(key, [...(found.get(key) ?? []), orvelId]);
  }
  return found;
}

/** Each message on screen asks. */
let latest: { contacts: readonly Contact[]; ids: Map<string, string[]> } | undefined;

/** Whether the name alone doesn't tell who it is: the user knows somebody else by one that reads the same. */
export function hasNamesake(
  contacts: readonly Contact[],
  orvelId: string | null | undefined,
  name: string | undefined,
): boolean {
  if (!orvelId || !name) return false;
  if (latest?.contacts !== contacts) latest = { contacts, ids: idsByName(contacts) };
  const read = asRead(name);
  if (name !== orvelId && ORVEL_ID.test(read)) return true;
  return latest.ids.get(read)?.some((id) => id !== orvelId) ?? false;
}

/** For a line of text. */
export const nameAmong = (contacts: readonly Contact[], orvelId: string, name: string): string =>
  hasNamesake(contacts, orvelId, name) ? `${name} (${orvelId})` : name;
