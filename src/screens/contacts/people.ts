import { isAcquaintance } from "@/store/contacts";
import type { Contact } from "@/types/contact";

/** Orders and finds contacts by their names. */

/** In the phone's language, without regard to case and accents. One for all: making it takes long. */
const names = new Intl.Collator([], { sensitivity: "base" });

export const sortByName = (contacts: readonly Contact[]): Contact[] =>
  [...contacts].sort((a, b) => names.compare(a.name, b.name));

/** Neither removed people nor those who are known only from a group. */
export const acquaintances = (contacts: readonly Contact[]): Contact[] =>
  contacts.filter(isAcquaintance);

/** By a part of the name or the Orvel ID. */
export function findPeople(contacts: readonly Contact[], query: string): readonly Contact[] {
  const wanted = query.trim().toLowerCase();
  if (!wanted) return contacts;
  return contacts.filter(({ name, orvelId }) =>
    [name, orvelId].some((text) => text.toLowerCase().includes(wanted)),
  );
}

interface PeopleSection {
  /** A letter from A to Z; "#" for all other names. */
  heading: string;
  data: Contact[];
}

function headingOf(name: string): string {
  const [first = ""] = name.trim().toUpperCase();
  return /^[A-Z]$/.test(first) ? first : "#";
}

/** Keeps the order of the contacts within each section. */
export function inSections(contacts: readonly Contact[]): PeopleSection[] {
  const sections = new Map<string, Contact[]>();
  for (const contact of contacts) {
    const heading = headingOf(contact.name);
    const section = sections.get(heading);
    if (section) section.push(contact);
    else sections.set(heading, [contact]);
  }
  return [...sections]
    .map(([heading, data]) => ({ heading, data }))
    .sort((a, b) => names.compare(a.heading, b.heading));
}
