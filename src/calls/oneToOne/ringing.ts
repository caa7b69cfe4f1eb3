import {
  dismissIncomingCallNotification,
  hideIncomingCallNotification,
  showIncomingCallNotification,
} from "@/notifications/push";
import { appState } from "@/platform/appState";
import { useCall } from "@/store/call";
import { useContacts } from "@/store/contacts";

/**
 * An incoming call rings on its own page while that can be seen, and else by a notification, whose sound
 * Android plays to its end. That is shown once, or it would begin anew.
 */

/** Until the call's page is drawn, or the lock that a return to the app brings. */
const DRAWN_MS = 200;

type Play = () => void;

/** Of the call's page, while that can be seen. */
let page: Play | null = null;
/** What rings: the page, or else the notification. */
let bell: Play | "notification" | "none" = "none";
let ringingId: string | null = null;
let stopListening = () => {};
let timer: ReturnType<typeof setTimeout> | undefined;

export function ring(): void {
  stopRinging();
  ringingId = useCall.getState().callId;
  stopListening = appState.onChange(follow);
  follow();
}

/** The call is answered, or over. */
export function stopRinging(): void {
  stopListening();
  clearTimeout(timer);
  if (ringingId) void dismissIncomingCallNotification(ringingId).catch(() => {});
  bell = "none";
  ringingId = null;
}

/** To be called by the call's page once it can be seen. Gives the function for when it no longer can. */
export function ringOnPage(play: Play): () => void {
  page = play;
  follow();
  return () => {
    if (page === play) page = null;
    follow();
  };
}

const isInFront = (): boolean => appState.current() === "active";

function follow(): void {
  clearTimeout(timer);
  if (!ringingId) return;
  if (isInFront()) timer = setTimeout(choose, DRAWN_MS);
  else choose(); // no timer may run there
}

function choose(): void {
  const next = (isInFront() && page) || "notification";
  if (!ringingId || next === bell) return;
  bell = next;
  if (next === "notification") notify(ringingId);
  else {
    void hideIncomingCallNotification(ringingId);
    next();
  }
}

function notify(callId: string): void {
  const { peer, media } = useCall.getState();
  if (!peer) return;
  const name = useContacts.getState().get(peer)?.name ?? peer;
  const isWanted = () => ringingId === callId && bell === "notification";
  void showIncomingCallNotification(peer, name, media === "video", callId, isWanted);
}
