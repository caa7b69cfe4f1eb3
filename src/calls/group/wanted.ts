import { create } from "zustand";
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

export function joinWantedCall(): void {
  const { call } = useWantedCall.getState();
  forgetWantedCall();
  if (call && Math.abs(Date.now() - call.tappedAt) < LIFETIME_MS)
    joinRunningGroupCall(call.groupId);
}
