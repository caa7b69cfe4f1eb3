import { create } from "zustand";
import { homeRelayBaseUrl } from "@/net/homeRelay";
import { awaitTorFor } from "@/net/relayFetch";
import { appState } from "@/platform/appState";
import { callAudio } from "@/platform/callAudio";
import { interruptible } from "@/platform/time/interruption";
import { withTimeLimit } from "@/platform/time/timeLimit";
import { runAt } from "@/platform/time/timers";
import { isConnected, nextLogin } from "@/socket/relaySocket";
import { isRelayPaused } from "@/store/relayPause";
import { isDuress } from "@/store/shownData";
import { MINUTE_MS } from "@/utils/durations";

/** Who opens the app and calls somebody at once is faster than Tor. */

const LOGIN_LIMIT_MS = 20_000;
/** Whoever comes back to the app after that doesn't expect to be heard. */
const LIFETIME_MS = 5 * MINUTE_MS;
/** Meanwhile the line is busy for everybody else. */
const AWAY_LIMIT_MS = 30_000;

/** The call that waits for the relay. */
export const useUnheardCall = create<{ callId: string | null }>()(() => ({ callId: null }));

/** Nobody has been told of the call yet, and nobody needs to hear of its end. */
export const isUnheard = (callId: string | null): boolean =>
  callId !== null && callId === useUnheardCall.getState().callId;

/** False once it is so late: in the background too, as soon as anything comes over Tor. */
async function before(time: number, work: () => Promise<boolean>): Promise<boolean> {
  let callOff = () => {};
  const end = new Promise<false>((resolve) => {
    callOff = runAt(time, () => resolve(false));
  });
  return Promise.race([work(), end]).finally(callOff);
}

/** Android gives no sound to a call that begins while the app is away: the other one would hear nothing. */
const untilInFront = (): Promise<boolean> =>
  interruptible(
    () =>
      new Promise((resolve) => {
        const stopListening = appState.onChange((status) => {
          if (status !== "active") return;
          stopListening();
          resolve(true);
        });
      }),
  );

async function logInAndReturn(): Promise<boolean> {
  if (!(await awaitTorFor(homeRelayBaseUrl()))) return false;
  if (!isConnected()) await withTimeLimit(LOGIN_LIMIT_MS, "offline", nextLogin);
  return appState.current() === "active" || before(Date.now() + AWAY_LIMIT_MS, untilInFront);
}

/** Ends when the relay has let the identity in, or there is no hope of it: gives which. Never fails. */
export async function reachRelay(): Promise<boolean> {
  if (isDuress() || isRelayPaused()) return false;
  if (isConnected()) return true;
  const isReached = await before(Date.now() + LIFETIME_MS, logInAndReturn).catch(() => false);
  return isReached && !isDuress();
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
