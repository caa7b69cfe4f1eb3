import type { Identity } from "@/crypto/identity";
import { bringBackFromFuture } from "@/db/local";
import { knownRelayTime, lookForSetClock } from "@/net/relayClock";
import { appState } from "@/platform/appState";
import { renewTurnConfig } from "@/runtime/services";
import { useMessages } from "@/store/messages";
import { usePreferences } from "@/store/preferences";

/** Nobody tells an app that the clock was set: it looks for itself. */

const LOOK_MS = 1_000;

let timer: ReturnType<typeof setInterval> | undefined;
let asking: Promise<unknown> = Promise.resolve();

export function watchClock(identity: Identity): void {
  stopWatchingClock();
  lookForSetClock();
  asking = askRelay(identity);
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
    asking = askRelay(identity);
  }
  return asking;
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
