import type { StoreApi } from "zustand";
import { changeDecoy, changeUnopenedDecoy, decoyChange } from "@/db/decoyData";
import { isRelayUp, useConnectionDiag } from "@/net/diagnostics";
import { namedTimers } from "@/platform/time/namedTimers";
import type { Message } from "@/types/message";
import { DAY_MS } from "@/utils/durations";
import { isNumber, isRecord } from "@/utils/json";
import { useContacts } from "./contacts";
import { useGroups } from "./groups";
import { useIdentity } from "./identity";
import { endOf, useMessages } from "./messages";
import type { MessagesData } from "./messages/state";
import { usePollsStore } from "./polls";
import { usePreferences } from "./preferences";
import { useScheduledMessages } from "./scheduledMessages";
import { isDuress } from "./shownData";
import { useDecoyTor } from "./shownTorConnection";

/**
 * What somebody changes in the decoy lasts there, as on any phone, though the database never hears of
 * it: what its stores hold is kept in the decoy's own item. A store that can be changed there is listed
 * here; `changeDecoy` keeps the rest, and a `deviceList`, which belongs to the phone and not to a
 * profile, does so by itself.
 */

/** False while the stores are still being loaded. */
let isShown = false;
const showing: (() => Promise<void>)[] = [];

function lasts<State extends object>(
  name: string,
  store: StoreApi<State>,
  keys: readonly (keyof State)[],
): void {
  store.subscribe((now, before) => {
    const isOfDecoy = isShown && isDuress();
    if (!isOfDecoy || keys.every((key) => now[key] === before[key])) return;
    void changeDecoy(name, Object.fromEntries(keys.map((key) => [key, now[key]])));
  });
  showing.push(async () => {
    const kept = await decoyChange(name);
    if (isRecord(kept) && isDuress()) store.setState(kept as Partial<State>);
  });
}

lasts("profile", useIdentity, ["displayName", "avatarColor", "avatarImage", "profileStatus"]);
lasts("contacts", useContacts, ["contacts", "isLoaded", "isDecoyLoaded"]);
lasts("groups", useGroups, ["groups"]);
lasts("polls", usePollsStore, ["results", "myVoteSecrets"]);
lasts("scheduled", useScheduledMessages, ["scheduled"]);
lasts("tor", useDecoyTor, ["mode", "custom"]);
lasts("messages", useMessages, [
  "byChat",
  "loadedChats",
  "previews",
  "pinnedMsg",
  "ephemeralTimers",
  "drafts",
]);

usePreferences.subscribe(({ duressActive }, before) => {
  if (duressActive === before.duressActive) return;
  isShown = false;
  if (!duressActive) noteReached();
});

/** Once the invented profile is open. */
export async function showDecoyChanges(): Promise<void> {
  await Promise.all(showing.map((show) => show()));
  const reachedBefore = await decoyChange(REACHED);
  isShown = isDuress();
  if (isShown) sendUnseen(isNumber(reachedBefore) ? reachedBefore : reachedAtMs);
  useMessages.getState().pruneExpired(); // what has disappeared while the app was closed
  tickSoon();
}

/** Nobody sends what is written there. It gets its tick when it would have reached a relay through Tor. */
const SENDING_MS = { least: 500, most: 1_500 };
const sendingMs = (): number =>
  SENDING_MS.least + Math.random() * (SENDING_MS.most - SENDING_MS.least);

const timers = namedTimers<"tick">();

const waitingIn = ({ byChat = {} }: Partial<MessagesData>): Message[] =>
  Object.values(byChat)
    .flat()
    .filter(({ deliveryStatus }) => deliveryStatus === "pending");

const waiting = (): Message[] => (isShown && isDuress() ? waitingIn(useMessages.getState()) : []);

function showSent(message: Message, leftAtMs: number): void {
  const { chatId, id } = message;
  const { showDelivery, showExpiry } = useMessages.getState();
  const expiresAt = endOf(message, leftAtMs);
  if (expiresAt) showExpiry(chatId, id, expiresAt);
  showDelivery(chatId, id, "sent");
}

function tickSoon(): void {
  if (timers.isSet("tick") || !isRelayUp() || waiting().length === 0) return;
  timers.set("tick", sendingMs(), tick);
}

function tick(): void {
  const [message] = waiting();
  if (!message || !isRelayUp()) return;
  showSent(message, Date.now());
  tickSoon();
}

/** On any phone, what has waited for a day by then leaves only when its user sends it once more. */
function failOld(reachedAtMs: number): void {
  const { showDelivery } = useMessages.getState();
  const old = waiting().filter(({ createdAt }) => reachedAtMs - createdAt >= DAY_MS);
  for (const { chatId, id } of old) showDelivery(chatId, id, "failed");
}

/** When a relay was reached first while the decoy wasn't open. */
let reachedAtMs: number | null = null;
/** The same, for when the app ends before the decoy is opened. */
const REACHED = "reachedAtMs";

function noteReached(): void {
  if (isShown || reachedAtMs !== null || !isRelayUp()) return;
  reachedAtMs = Date.now();
  void keepReached(reachedAtMs).catch(() => {});
}

async function keepReached(atMs: number): Promise<void> {
  if ((await hasWaitingInDecoy(0)) && !isShown) await changeUnopenedDecoy(REACHED, atMs);
}

/** Whether texts wait there that were written since then, and no relay has been reached after that. */
export async function hasWaitingInDecoy(since: number): Promise<boolean> {
  const kept = await decoyChange("messages");
  if (!isRecord(kept) || isNumber(await decoyChange(REACHED))) return false;
  return waitingIn(kept as Partial<MessagesData>).some(({ createdAt }) => createdAt > since);
}

/** On any phone, what waits leaves with the connection, though only the lock is there. */
function sendUnseen(sinceMs: number | null): void {
  let leftAtMs = sinceMs ?? Number.POSITIVE_INFINITY;
  reachedAtMs = null;
  void changeDecoy(REACHED, null);
  if (sinceMs !== null) failOld(sinceMs);
  for (const message of waiting()) {
    leftAtMs += sendingMs();
    if (leftAtMs > Date.now()) return;
    showSent(message, leftAtMs);
  }
}

useMessages.subscribe(tickSoon);
useConnectionDiag.subscribe((_, before) => {
  if (before.relay === "down" && isRelayUp()) failOld(Date.now());
  tickSoon();
});
useConnectionDiag.subscribe(noteReached);
