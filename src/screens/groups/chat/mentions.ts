import type { Contact } from "@/types/contact";

/** Naming a member in a text: "@" and the beginning of a name, at the end of what is written. */

const MAX_SUGGESTIONS = 5;
const MENTION = /@(\w*)$/;

/** Null while nobody is being named. */
export const mentionQuery = (text: string): string | null => MENTION.exec(text)?.[1] ?? null;

export const withMention = (text: string, name: string): string =>
  text.replace(MENTION, () => `@${name} `);

export interface Mentionable {
  orvelId: string;
  name: string;
  /** Without the nickname, which nobody else is to know. */
  publicName: string;
  contact: Contact | undefined;
}

export function mentionsFor(
  query: string,
  members: readonly string[],
  ownId: string | null,
  contactOf: (orvelId: string) => Contact | undefined,
): Mentionable[] {
  const found: Mentionable[] = [];
  for (const orvelId of members) {
    if (orvelId === ownId) continue;
    const contact = contactOf(orvelId);
    const name = contact?.name || orvelId;
    if (!name.toLowerCase().startsWith(query.toLowerCase())) continue;
    found.push({ orvelId, name, publicName: contact?.profileName || orvelId, contact });
    if (found.length === MAX_SUGGESTIONS) break;
  }
  return found;
}
