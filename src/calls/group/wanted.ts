import { create } from "zustand";
import { giveUpAfter } from "@/platform/time/timers";
import { useActiveCalls } from "@/store/activeCalls";
import { reachRelay } from "../reachRelay";
import { joinRunningGroupCall } from "./joining";

/**
 * A call that the user has tapped outside the app, where the lock may still lie over everything: only an
 * open app joins it.
 */

/** Whoever unlocks the phone later doesn't expect to be heard. */
const LIFETIME_MS = 60_000;

interface WantedCall {
  groupId: string;
  /** Epoch ms. */
  tappedAt: number;
}

export const useWantedCall = create<{ call: WantedCall | null }>()(() => ({ call: null }));

export const wantGroupCall = (groupId: string): void =>
  useWantedCall.setState({ call: { groupId, tappedAt: Date.now() } });

export const forgetWantedCall = (): void => useWantedCall.setState({ call: null });

/** The call is announced every 20 s, and an app that was closed hasn't heard of it yet. */
const WORD_LIMIT_MS = 25_000;

/** As soon as there is word of it. Gives the function that ends the waiting. */
export function joinWantedCall(): () => void {
  const { call } = useWantedCall.getState();
  const isRecent = call !== null && Math.abs(Date.now() - call.tappedAt) < LIFETIME_MS;
  if (!isRecent || joinRunningGroupCall(call.groupId)) {
    forgetWantedCall();
    return () => {};
  }
  let isWaiting = true;
  let callOff = () => {};
  void reachRelay().then(() => {
    if (isWaiting) callOff = giveUpAfter(WORD_LIMIT_MS, forgetWantedCall);
  });
  const stopListening = useActiveCalls.subscribe(() => {
    if (!joinRunningGroupCall(call.groupId)) return;
    stop();
    forgetWantedCall();
  });
  const stop = () => {
    isWaiting = false;
    callOff();
    stopListening();
  };
  return stop;
}
