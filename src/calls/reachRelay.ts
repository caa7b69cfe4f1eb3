import { create } from "zustand";
import { homeRelayBaseUrl } from "@/net/homeRelay";
import { awaitTorFor } from "@/net/relayFetch";
import { appState } from "@/platform/appState";
import { callAudio } from "@/platform/callAudio";
import { interruptible } from "@/platform/time/interruption";
import { withTimeLimit } from "@/platform/time/timeLimit";
import { isConnected, nextLogin } from "@/socket/relaySocket";
import { isRelayPaused } from "@/store/relayPause";
import { isDuress } from "@/store/shownData";
import { MINUTE_MS } from "@/utils/durations";

/** Who opens the app and calls somebody at once is faster than Tor. */

const LOGIN_LIMIT_MS = 20_000;
/** Whoever comes back to the app after that doesn't expect to be heard. */
const LIFETIME_MS = 5 * MINUTE_MS;

/** The call that waits for the relay. */
export const useUnheardCall = create<{ callId: string | null }>()(() => ({ callId: null }));

/** Nobody has been told of the call yet, and nobody needs to hear of its end. */
export const isUnheard = (callId: string | null): boolean =>
  callId !== null && callId === useUnheardCall.getState().callId;

/** Android gives no sound to a call that begins while the app is away: the other one would hear nothing. */
const untilInFront = (): Promise<void> =>
  interruptible(
    () =>
      new Promise((resolve) => {
        const stopListening = appState.onChange((status) => {
          if (status !== "active") return;
          stopListening();
          resolve();
        });
      }),
  );

/** Ends when the relay has let the identity in, or there is no hope of it: gives which. Never fails. */
export async function reachRelay(): Promise<boolean> {
  if (isDuress() || isRelayPaused()) return false;
  if (isConnected()) return true;
  const since = Date.now();
  try {
    if (!(await awaitTorFor(homeRelayBaseUrl()))) return false;
    if (!isConnected()) await withTimeLimit(LOGIN_LIMIT_MS, "offline", nextLogin);
    if (appState.current() !== "active") await untilInFront();
  } catch {
    return false;
  }
  return !isDuress() && Math.abs(Date.now() - since) < LIFETIME_MS;
}

/** The same for a call that is shown already. Who hangs up meanwhile has called nobody. */
export async function reachRelayFor(callId: string): Promise<boolean> {
  useUnheardCall.setState({ callId });
  callAudio.setAwaited(true);
  const isReached = await reachRelay();
  if (isUnheard(callId)) {
    useUnheardCall.setState({ callId: null });
    callAudio.setAwaited(false);
  }
  return isReached;
}
