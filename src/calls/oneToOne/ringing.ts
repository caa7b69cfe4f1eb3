import { showIncomingCallNotification } from "@/notifications/push";
import { appState } from "@/platform/appState";
import { useCall } from "@/store/call";
import { useContacts } from "@/store/contacts";

/** On screen the call's own page rings, elsewhere a notification. */

let stopListening: (() => void) | null = null;

export function stopWatchingForBackground(): void {
  stopListening?.();
  stopListening = null;
}

export function ring(): void {
  stopWatchingForBackground();
  const notifyIfAway = () => {
    if (appState.current() !== "active") notify();
  };
  notifyIfAway();
  stopListening = appState.onChange(notifyIfAway); // the user can leave more than once
}

function notify(): void {
  const { callId, peer, media } = useCall.getState();
  if (!callId || !peer) return;
  const name = useContacts.getState().get(peer)?.name ?? peer;
  void showIncomingCallNotification(peer, name, media === "video", callId).catch(() => {});
}
