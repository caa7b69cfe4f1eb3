import { randomDecoyKeys } from "@/crypto/identity";
import { userLocale } from "@/runtime/services";
import type { Contact } from "@/types/contact";
import type { Message } from "@/types/message";
import { DAY_MS, HOUR_MS } from "@/utils/durations";
import { inTurn } from "@/utils/inTurn";
import { isRecord, parseJson } from "@/utils/json";
import { locks } from "@/utils/locks";
import { ss } from "@/utils/secureStore";
import { DECOY_CONVERSATIONS } from "./decoyData/conversations";

/** The invented profile that the app shows after the duress PIN. It never touches the database. */

type DecoyIdentity = ReturnType<typeof randomDecoyKeys> & {
  createdAt: number;
  displayName: string;
  avatarColor: string;
};

interface DecoyBlob {
  /** Null once it was deleted, until there is a new one. */
  identity: DecoyIdentity | null;
  contacts: Contact[];
  /** By the contact's Orvel ID. */
  messagesByChat: Record<string, Message[]>;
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

function makeMessages(
  chatId: string,
  index: number,
  script: readonly string[],
  now: number,
): Message[] {
  return script.map((body, line) => ({
    id: `decoy-${index}-${line}`,
    chatId,
    direction: line === 1 ? "out" : "in",
    body,
    createdAt: now - (14 - 2 * index - line) * HOUR_MS,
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
    const addedAt = now - (30 + 5 * i) * DAY_MS;
    return { ...fixed, orvelId, publicKeyB64, addedAt, profile: "personal" };
  });
  const chats = contacts.map(({ orvelId }, i) => [
    orvelId,
    makeMessages(orvelId, i, scripts[i % scripts.length] ?? [], now),
  ]);
  const oldest = Math.min(...contacts.map(({ addedAt }) => addedAt));
  return {
    identity: makeIdentity(oldest - DAY_MS), // nobody knows people from before
    contacts,
    messagesByChat: Object.fromEntries(chats),
  };
}

const isBlob = (value: unknown): value is DecoyBlob =>
  isRecord(value) &&
  (value.identity === null || isRecord(value.identity)) &&
  Array.isArray(value.contacts) &&
  isRecord(value.messagesByChat);

/** The blob in memory, or on its way there. */
let current: Promise<DecoyBlob> | null = null;
/** False after a failed read: the stored blob may be a good one, and stays. */
let storable = true;

async function save(blob: DecoyBlob): Promise<void> {
  const owner = current;
  await inTurn(locks.item(ITEM), async () => {
    if (storable && owner && owner === current) await ss.set(ITEM, JSON.stringify(blob));
  }).catch(() => {});
}

async function readOrMake(): Promise<DecoyBlob> {
  try {
    const stored = parseJson(await ss.get(ITEM));
    storable = true;
    if (isBlob(stored)) return stored;
  } catch {
    storable = false;
  }
  const blob = makeBlob(await userLocale(), Date.now());
  await save(blob);
  return blob;
}

export function getOrCreateDecoyBlob(): Promise<DecoyBlob> {
  current ??= readOrMake().catch((error) => {
    current = null;
    throw error;
  });
  return current;
}

/** Below the others, like any new message. Gives it as it is stored. */
export async function appendDecoyMessage(chatId: string, message: Message): Promise<Message> {
  const blob = await getOrCreateDecoyBlob();
  const others = blob.messagesByChat[chatId] ?? [];
  const createdAt = Math.max(message.createdAt, others.at(-1)?.createdAt ?? 0);
  const stored = { ...message, createdAt };
  blob.messagesByChat[chatId] = [...others, stored];
  await save(blob);
  return stored;
}

async function startAfresh(identity: DecoyIdentity | null): Promise<void> {
  const blob = { identity, contacts: [], messagesByChat: {} };
  current = Promise.resolve(blob);
  await save(blob);
}

/** The user has deleted the profile. As on a new phone, there is none then. */
export async function deleteDecoy(): Promise<void> {
  await getOrCreateDecoyBlob(); // tells whether it can be stored
  await startAfresh(null);
}

/** Somebody who knows nobody yet, unless there is a decoy. */
export async function renewDecoy(): Promise<void> {
  const { identity } = await getOrCreateDecoyBlob();
  if (!identity) await startAfresh(makeIdentity(Date.now()));
}

/** Called before the stored blob is deleted, or the next message would bring it back. */
export function resetDecoyCache(): void {
  current = null;
}
