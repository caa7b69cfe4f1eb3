import type { StoreApi } from "zustand";
import { changeDecoy, decoyChange } from "@/db/decoyData";
import { isRelayUp, useConnectionDiag } from "@/net/diagnostics";
import { namedTimers } from "@/platform/time/namedTimers";
import type { Message } from "@/types/message";
import { isRecord } from "@/utils/json";
import { useContacts } from "./contacts";
import { useGroups } from "./groups";
import { useIdentity } from "./identity";
import { endOf, useMessages } from "./messages";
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
  isShown = isDuress();
  if (isShown) sendUnseen();
  useMessages.getState().pruneExpired(); // what has disappeared while the app was closed
  tickSoon();
}

/** Nobody sends what is written there. It gets its tick when it would have reached a relay through Tor. */
const SENDING_MS = { least: 500, most: 1_500 };
const sendingMs = (): number =>
  SENDING_MS.least + Math.random() * (SENDING_MS.most - SENDING_MS.least);

const timers = namedTimers<"tick">();

const waiting = (): Message[] =>
  isShown && isDuress()
    ? Object.values(useMessages.getState().byChat)
        .flat()
        .filter(({ deliveryStatus }) => deliveryStatus === "pending")
    : [];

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

/** When a relay was reached first while the decoy wasn't open. */
let reachedAtMs: number | null = null;

function noteReached(): void {
  if (!isShown && isRelayUp()) reachedAtMs ??= Date.now();
}

/** On any phone, what waits leaves with the connection, though only the lock is there. */
function sendUnseen(): void {
  let leftAtMs = reachedAtMs ?? Number.POSITIVE_INFINITY;
  reachedAtMs = null;
  for (const message of waiting()) {
    leftAtMs += sendingMs();
    if (leftAtMs > Date.now()) return;
    showSent(message, leftAtMs);
  }
}

useMessages.subscribe(tickSoon);
useConnectionDiag.subscribe(tickSoon);
useConnectionDiag.subscribe(noteReached);
