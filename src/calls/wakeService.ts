import i18n, { tAsync } from "@/i18n";
import { isDisguiseActive, neutralTitle } from "@/notifications/disguise";
import { appState } from "@/platform/appState";
import { wakeService } from "@/platform/wakeService";

/** Keeps the connection to the relay alive between calls, so that one can ring. */

let isWanted = false;
let isRunning = false;

// Android refuses it to a process that was started in the background, by a push, say.
appState.onChange((status) => {
  if (status === "active" && isWanted) void startCallWakeService();
});

i18n.on("languageChanged", () => {
  if (isRunning) void syncCallWakeLabels().catch(() => {});
});

export const isCallWakeServiceRunning = (): boolean => isRunning;

/** Also to be called when the app's icon has changed. */
export async function syncCallWakeLabels(): Promise<void> {
  if (!wakeService) return;
  const isDisguised = isDisguiseActive();
  const title = isDisguised ? neutralTitle("background") : "Corvane";
  const text = isDisguised ? "" : await tAsync("notif.wakeText");
  await wakeService.setLabels(title, text).catch(() => {});
}

export async function startCallWakeService(): Promise<void> {
  isWanted = true;
  if (!wakeService || isRunning) return;
  isRunning = true;
  await syncCallWakeLabels().catch(() => {});
  if (!isRunning) return; // stopped meanwhile
  await wakeService.start().catch(() => {
    isRunning = false;
  });
}

export function stopCallWakeService(): void {
  isWanted = false;
  if (!wakeService || !isRunning) return;
  isRunning = false;
  wakeService.stop().catch(() => {});
}
