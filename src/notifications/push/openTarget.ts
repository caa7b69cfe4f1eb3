/*
 * Hands the target of a tapped notification to the handler that opens it, or keeps the latest
 * target until a handler is set.
 */
import type { NotificationOpenTarget } from "./data";

type OpenHandler = (target: NotificationOpenTarget) => void;

let handler: OpenHandler | null = null;
/** Tapped before there was a screen to open it on. */
let waiting: NotificationOpenTarget | null = null;

export function setNotificationOpenChatHandler(next: OpenHandler | null): void {
  handler = next;
  // A handler gets the kept target once: it is cleared right after.
  if (handler && waiting) handler(waiting);
  waiting = null;
}

export function openTarget(target: NotificationOpenTarget | null): void {
  if (handler && target) handler(target);
  else waiting = target;
}
