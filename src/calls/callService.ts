import { isDisguiseActive, neutralTitle } from "@/notifications/disguise";
import { callService } from "@/platform/callService";

/** Keeps the app alive, and says so in a notification, while a call runs. */

let isStarted = false;

export function startCallService(title: string, text: string): void {
  if (!callService || isStarted) return;
  isStarted = true;
  const [shownTitle, shownText] = isDisguiseActive()
    ? [neutralTitle("ongoingCall"), ""]
    : [title, text];
  callService.start(shownTitle, shownText).catch(() => {
    isStarted = false;
  });
}

export function stopCallService(): void {
  if (!callService || !isStarted) return;
  isStarted = false;
  callService.stop().catch(() => {});
}
