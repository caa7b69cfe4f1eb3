import type { Identity } from "@/crypto/identity";
import { bringBackFromFuture } from "@/db/local";
import { lookForSetClock } from "@/net/relayClock";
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
  lookForSetClock(); // each login asks the relay
  void showInPresent().catch(() => {});
  timer = setInterval(() => {
    // Nobody sets it without leaving the app, and in the background each sleep would cost a request.
    if (appState.current() === "active") void settleClock(identity);
  }, LOOK_MS);
}

export const stopWatchingClock = (): void => clearInterval(timer);

/** Ends at once, unless the clock may have been set a moment ago: then when the relay has told its time. */
export function settleClock({ orvelId }: Identity): Promise<unknown> {
  const change = lookForSetClock();
  if (change === "same") return asking;
  if (change === "back") void showInPresent().catch(() => {});
  // A signed request: if our time is wrong, the refusal tells the right one.
  asking = renewTurnConfig(orvelId, usePreferences.getState().hideCallIp).catch(() => {});
  return asking;
}

async function showInPresent(): Promise<void> {
  const chats = await bringBackFromFuture();
  const { loadedChats, loadNewest, refreshPreview } = useMessages.getState();
  for (const chatId of chats) {
    await refreshPreview(chatId);
    if (loadedChats[chatId]) await loadNewest(chatId);
  }
}
