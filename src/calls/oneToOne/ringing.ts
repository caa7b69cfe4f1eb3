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
/** The page, or null for the notification. Undefined while nothing rings. */
let ringsOn: Play | null | undefined;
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
  ringsOn = undefined;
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
  const next = isInFront() ? page : null;
  if (!ringingId || next === ringsOn) return;
  ringsOn = next;
  if (next) {
    void hideIncomingCallNotification(ringingId);
    next();
  } else notify(ringingId);
}

function notify(callId: string): void {
  const { peer, media } = useCall.getState();
  if (!peer) return;
  const name = useContacts.getState().get(peer)?.name ?? peer;
  const isWanted = () => ringingId === callId && ringsOn === null;
  void showIncomingCallNotification(peer, name, media === "video", callId, isWanted);
}
