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
  if (appState.current() !== "active") {
    notify();
    return;
  }
  const { callId } = useCall.getState();
  stopListening = appState.onChange((status) => {
    if (status === "active") return;
    stopWatchingForBackground();
    const now = useCall.getState();
    if (now.status === "incoming-ringing" && now.callId === callId) notify();
  });
}

function notify(): void {
  const { callId, peer, media } = useCall.getState();
  if (!callId || !peer) return;
  const name = useContacts.getState().get(peer)?.name ?? peer;
  void showIncomingCallNotification(peer, name, media === "video", callId).catch(() => {});
}
