import i18n, { tAsync } from "@/i18n";
import { isDisguiseActive, neutralTitle } from "@/notifications/disguise";
import { wakeService } from "@/platform/wakeService";

/** Keeps the connection to the relay alive between calls, so that one can ring. */

let isRunning = false;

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
  if (!wakeService || isRunning) return;
  isRunning = true;
  await syncCallWakeLabels().catch(() => {});
  if (!isRunning) return; // stopped meanwhile
  await wakeService.start().catch(() => {
    isRunning = false;
  });
}

export function stopCallWakeService(): void {
  if (!wakeService || !isRunning) return;
  isRunning = false;
  wakeService.stop().catch(() => {});
}
