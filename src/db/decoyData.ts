import { randomDecoyKeys } from "@/crypto/identity";
import { readAgain } from "@/platform/time/readAgain";
import { userLocale } from "@/runtime/services";
import type { Contact } from "@/types/contact";
import type { Message } from "@/types/message";
import { DAY_MS, MINUTE_MS } from "@/utils/durations";
import { inTurn } from "@/utils/inTurn";
import { isRecord, parseJson } from "@/utils/json";
import { locks } from "@/utils/locks";
import { ss } from "@/utils/secureStore";
import { DECOY_CONVERSATIONS } from "./decoyData/conversations";
import { isDecoyNamed, nameDecoy, nameOwn } from "./decoyData/lastOpened";

/**
 * The invented profile that the app shows after the duress PIN, and what was changed in it since. It
 * never touches the database.
 */

type DecoyIdentity = ReturnType<typeof randomDecoyKeys> & {
  createdAt: number;
  displayName: string;
  avatarColor: string;
};

interface DecoyBlob {
  identity: DecoyIdentity;
  contacts: Contact[];
  /** By the contact's Orvel ID. */
  messagesByChat: Record<string, Message[]>;
  /** Whether it was opened later than the user's own profile. */
  isLast?: boolean;
  /** By the name of what was changed. */
  changes?: Record<string, unknown>;
}

const ITEM = "orvel.duress.decoy.v1";

const CONTACTS = [
  { name: "marco.rossi", color: "#8b5cf6", verified: true },
  { name: "lucia.m", color: "#3b82f6", verified: false },
  { name: "anna.keller", color: "#ec4899", verified: true },
  { name: "david.r", color: "#f97316", verified: false },
  { name: "sofia.lopez", color: "#eab308", verified: true },
];

function makeIdentity(createdAt: number): DecoyIdentity {
  const keys = randomDecoyKeys();
  return {
    ...keys,
    createdAt,
    displayName: keys.orvelId.toLowerCase().replaceAll("-", "").slice(0, 12),
    avatarColor: "#5bf2b9",
  };
}

const between = (least: number, most: number): number => least + Math.random() * (most - least);

/** When the last line of each conversation was written: days ago, and between which hours. */
const WRITTEN = [
  { daysAgo: 1, hours: [21, 23] },
  { daysAgo: 2, hours: [10, 13] },
  { daysAgo: 4, hours: [15, 18] },
  { daysAgo: 3, hours: [17, 20] },
  { daysAgo: 6, hours: [11, 14] },
] as const;

/** Epoch ms of each line, oldest first. People answer within minutes. */
function timesOf(index: number, lines: number, now: number): number[] {
  const { daysAgo, hours } = WRITTEN[index % WRITTEN.length] ?? WRITTEN[0];
  const day = new Date(now - daysAgo * DAY_MS);
  let time = day.setHours(0, Math.floor(between(hours[0], hours[1]) * 60), 0, 0);
  time += Math.floor(between(0, MINUTE_MS));
  return Array.from({ length: lines }, (_, line) => {
    if (line > 0) time -= Math.floor(between(0.5, 14) * MINUTE_MS);
    return time;
  }).reverse();
}

function makeMessages(
  chatId: string,
  index: number,
  script: readonly string[],
  now: number,
): Message[] {
  const times = timesOf(index, script.length, now);
  return script.map((body, line) => ({
    id: `decoy-${index}-${line}`,
    chatId,
    direction: line === 1 ? "out" : "in",
    body,
    createdAt: times[line] ?? now,
    type: "text",
    mediaUri: null,
    replyToId: null,
    expiresAt: null,
    deleted: false,
    starred: false,
    pinned: false,
    deliveryStatus: "read",
    reactions: {},
  }));
}

function makeBlob(language: keyof typeof DECOY_CONVERSATIONS, now: number): DecoyBlob {
  const scripts = DECOY_CONVERSATIONS[language];
  const contacts = CONTACTS.map((fixed, i): Contact => {
    const { orvelId, publicKeyB64 } = randomDecoyKeys();
    const addedAt = Math.floor(now - (30 + 5 * i + Math.random()) * DAY_MS);
    return { ...fixed, orvelId, publicKeyB64, addedAt, profile: "personal" };
  });
  const chats = contacts.map(({ orvelId }, i) => [
    orvelId,
    makeMessages(orvelId, i, scripts[i % scripts.length] ?? [], now),
  ]);
  const oldest = Math.min(...contacts.map(({ addedAt }) => addedAt));
  const createdAt = Math.floor(oldest - between(1, 2) * DAY_MS); // nobody knows people from before
  return {
    identity: makeIdentity(createdAt),
    contacts,
    messagesByChat: Object.fromEntries(chats),
  };
}

const isBlob = (value: unknown): value is DecoyBlob =>
  isRecord(value) &&
  isRecord(value.identity) &&
  Array.isArray(value.contacts) &&
  isRecord(value.messagesByChat) &&
  (value.changes === undefined || isRecord(value.changes));

/** What memory holds, once somebody has asked for it. */
let current: DecoyBlob | null = null;
/** On its way there. */
let opening: Promise<DecoyBlob> | null = null;
/** False after a failed read: the stored blob may be a good one, and stays. */
let storable = true;
/** Whether the decoy was opened later than the user's own profile. Null: not read yet. */
let isLast: boolean | null = null;
/** False while the store may tell otherwise. */
let isLastSaved = true;
/** Of the decoy and the user's own profile, since the start. */
let openings = 0;
/** The next write, while it waits for the one before. */
let nextWrite: Promise<void> | null = null;

/** Changes of a moment are written together. */
function write(): Promise<void> {
  nextWrite ??= inTurn(locks.item(ITEM), async () => {
    nextWrite = null;
    if (storable && current) await ss.set(ITEM, JSON.stringify(current));
  });
  return nextWrite;
}

async function readStored(): Promise<DecoyBlob | null> {
  const stored = parseJson(await ss.get(ITEM));
  return isBlob(stored) ? stored : null;
}

async function readOrMake(): Promise<DecoyBlob> {
  try {
    const stored = await readStored();
    storable = true;
    if (stored) return stored;
  } catch {
    storable = false;
  }
  return makeBlob(await userLocale(), Date.now());
}

export async function getOrCreateDecoyBlob(): Promise<DecoyBlob> {
  if (current) return current;
  opening ??= readOrMake();
  const mine = opening;
  try {
    const blob = await mine;
    if (opening !== mine) return current ?? blob; // somebody else was first, or all is wiped
    current = blob;
    await write().catch(() => {});
    return blob;
  } finally {
    if (opening === mine) opening = null;
  }
}

/** One of the two may not have been written: the decoy was last when either says so. */
async function readLast(): Promise<boolean> {
  const isStored = async () => (current ?? (await readStored()))?.isLast === true;
  const answers = await Promise.allSettled([isStored(), isDecoyNamed()]);
  if (answers.some((answer) => answer.status === "fulfilled" && answer.value)) return true;
  for (const answer of answers) if (answer.status === "rejected") throw answer.reason;
  return false;
}

/** Also before a restart. Fails when that can't be read. */
export async function isDecoyLast(): Promise<boolean> {
  if (isLast === null) {
    const wasLast = await readLast();
    isLast ??= wasLast;
  }
  return isLast;
}

/** As it is by now: somebody may have come and gone while the store didn't answer. */
async function saveLast(): Promise<void> {
  if (isLast === null) return; // wiped meanwhile
  const blob = await getOrCreateDecoyBlob();
  blob.isLast = isLast === true;
  if (!storable) {
    current = null; // the next try may read it
    throw new Error("the decoy can't be stored");
  }
  await write();
}

/**
 * On a full disk the file's name has to do. Nobody waits then until the store has failed for good: that
 * would tell one PIN from the other. A store that can't be read is waited for, as the decoy is in it.
 */
async function keepLast(): Promise<void> {
  const [naming, saving] = await Promise.allSettled([isLast ? nameDecoy() : nameOwn(), saveLast()]);
  isLastSaved = saving.status === "fulfilled";
  if (isLastSaved) return;
  const savingLater = readAgain(saveLast).then(() => {
    isLastSaved = true;
  });
  if (naming.status === "rejected") return savingLater;
  const trying = savingLater.catch(() => {});
  if (!storable) await trying;
}

/** Holds at once. Fails when the next start wouldn't know of it. */
export async function noteDecoyOpened(): Promise<void> {
  openings++;
  isLast = true;
  await keepLast();
}

/** The same for the user's own profile. What is named ends with it. */
export async function noteDecoyLeft(ending: readonly string[]): Promise<void> {
  const mine = ++openings;
  const wasLast = await readAgain(isDecoyLast);
  if (mine !== openings) return; // the decoy has been opened since
  isLast = false;
  if (!wasLast && isLastSaved) return nameOwn();
  const { changes = {} } = await getOrCreateDecoyBlob();
  for (const name of ending) delete changes[name];
  await keepLast();
}

/** Undefined: nothing was changed there. Makes no decoy where there is none. */
export const decoyChange = async (name: string): Promise<unknown> =>
  (current ?? (await readStored()))?.changes?.[name];

/** Those of the files that nothing there shows. Fails when that can't be read. */
export async function withoutDecoyFiles(uris: readonly string[]): Promise<string[]> {
  const stored = (await ss.get(ITEM)) ?? "";
  return uris.filter((uri) => !stored.includes(uri));
}

/** It lasts, unless it can't be stored. */
export async function changeDecoy(name: string, value: unknown): Promise<void> {
  if (!current) return; // wiped meanwhile
  current.changes = { ...current.changes, [name]: value };
  await write().catch(() => {});
}

/** The same before anybody has opened it. Makes no decoy where there is none. */
export async function changeUnopenedDecoy(name: string, value: unknown): Promise<void> {
  const stored = current ?? (await readStored());
  if (!stored || isLast === null) return; // the latter is so after a wipe
  current ??= stored;
  await changeDecoy(name, value);
}

/** Ends when all changes until now are stored. */
export const decoyIsSaved = (): Promise<void> => inTurn(locks.item(ITEM), async () => {});

/** Called before the stored blob is deleted, or the next change would bring it back. */
export function resetDecoyCache(): void {
  current = null;
  opening = null;
  isLast = null;
  isLastSaved = true;
}
