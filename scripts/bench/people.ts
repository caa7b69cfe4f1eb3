/*
 * Measures what the contacts list and the search compute from a large set of people, with made-up
 * contacts and messages held in memory. The data is built once when the module loads and shared by
 * the measurements, so the measured functions must leave it unchanged.
 */
import { findPeople, inSections, sortByName } from "@/screens/contacts/people";
import { describeHits, findNames } from "@/screens/search/results";
import type { Contact } from "@/types/contact";
import type { Message } from "@/types/message";
import { type BenchResult, microsOf } from "./measure";

const CONTACTS = 5_000;
const HITS = 200;
const ROUNDS = 100;
const NAMES = ["Álvaro", "Beatrice", "carla", "Émile", "Zoë", "李小龙", "Dario", "Ugo"];

const contacts = Array.from(
  { length: CONTACTS },
  (_, i): Contact => ({
    orvelId: `contact ${i}`,
    publicKeyB64: "",
    name: `${NAMES[i % NAMES.length]} ${(i * 7_919) % CONTACTS}`,
    verified: false,
    addedAt: i,
  }),
);

const hits = Array.from(
  { length: HITS },
  (_, i): Message => ({
    id: `message ${i}`,
    chatId: `contact ${i * 20}`,
    direction: "in",
    body: "The train was late again.",
    createdAt: i,
  }),
);

/** What the screens work out of 5,000 contacts. The search in the database is among its own figures. */
export async function benchPeople(): Promise<BenchResult[]> {
  const searched = { contacts, groups: [] };
  // Sorted beforehand, so the figure for a pressed key holds just the filtering and the sections.
  const byName = sortByName(contacts);
  const measures: [string, () => unknown][] = [
    ["5,000 contacts by name", () => sortByName(contacts)],
    ["the contacts list after a key", () => inSections(findPeople(byName, "emi"))],
    ["the names that a search finds after a key", () => findNames(searched, "emi")],
    ["200 found messages with their chats", () => describeHits(searched, hits)],
  ];
  return measures.map(([name, work]) => ({ name, micros: microsOf(() => void work(), ROUNDS) }));
}
