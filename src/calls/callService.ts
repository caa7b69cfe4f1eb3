import { isDisguiseActive, neutralTitle } from "@/notifications/disguise";
import { appState } from "@/platform/appState";
import { callService } from "@/platform/callService";

/** Keeps the app alive, and says so in a notification, while a call runs. */

/** Title and text, as long as there is a call. */
let wanted: readonly [title: string, text: string] | null = null;
let isStarted = false;

function start(): void {
  const shown = wanted;
  if (!callService || !shown || isStarted) return;
  isStarted = true;
  callService.start(...shown).catch(() => {
    if (wanted === shown) isStarted = false;
  });
}

// Android refuses it to an app that was left while the call was set up.
appState.onChange((status) => {
  if (status === "active") start();
});

export function startCallService(title: string, text: string): void {
  if (isStarted) return;
  wanted = isDisguiseActive() ? [neutralTitle("ongoingCall"), ""] : [title, text];
  start();
}

export function stopCallService(): void {
  wanted = null;
  if (!callService || !isStarted) return;
  isStarted = false;
  callService.stop().catch(() => {});
}
