import type { Identity } from "@/crypto/identity";
import { bringBackFromFuture } from "@/db/local";
import { knownRelayTime, lookForSetClock } from "@/net/relayClock";
import { appState } from "@/platform/appState";
import { withTimeLimit } from "@/platform/time/timeLimit";
import { renewTurnConfig } from "@/runtime/services";
import { useMessages } from "@/store/messages";
import { usePreferences } from "@/store/preferences";

/** Nobody tells an app that the clock was set: it looks for itself. */

const LOOK_MS = 1_000;

/** A relay that doesn't answer by then keeps no text back. */
const PATIENCE_MS = 5_000;

let timer: ReturnType<typeof setInterval> | undefined;
let asking: Promise<unknown> = Promise.resolve();
/** By `performance.now`. */
let askedAtMs = Number.NEGATIVE_INFINITY;

export function watchClock(identity: Identity): void {
  stopWatchingClock();
  lookForSetClock();
  ask(identity);
  timer = setInterval(() => {
    // Nobody sets it without leaving the app, and in the background each sleep would cost a request.
    if (appState.current() === "active") void settleClock(identity);
  }, LOOK_MS);
}

export const stopWatchingClock = (): void => clearInterval(timer);

/** Ends at once, unless the relay is being asked for its time: after a login, or when the clock was set. */
export function settleClock(identity: Identity): Promise<unknown> {
  if (lookForSetClock()) {
    void showInPresent().catch(() => {}); // before new texts come
    ask(identity);
  }
  return asking;
}

/** The same, for seconds at most. */
export async function awaitClock(identity: Identity): Promise<void> {
  const settling = settleClock(identity);
  const leftMs = askedAtMs + PATIENCE_MS - performance.now();
  if (leftMs > 0) await withTimeLimit(leftMs, "no time", () => settling).catch(() => {});
}

function ask(identity: Identity): void {
  askedAtMs = performance.now();
  asking = askRelay(identity);
}

/** By a signed request: if our time is wrong, the refusal tells the right one. */
async function askRelay({ orvelId }: Identity): Promise<void> {
  await renewTurnConfig(orvelId, usePreferences.getState().hideCallIp).catch(() => {});
  void showInPresent().catch(() => {});
}

/** Where the clock was put back wrongly, the texts have the right time: it is the relay's that counts. */
async function showInPresent(): Promise<void> {
  const relayTime = knownRelayTime();
  if (relayTime === null) return;
  const chats = await bringBackFromFuture(Math.max(relayTime, Date.now()));
  const { loadedChats, loadNewest, refreshPreview } = useMessages.getState();
  for (const chatId of chats) {
    await refreshPreview(chatId);
    if (loadedChats[chatId]) await loadNewest(chatId);
  }
}
