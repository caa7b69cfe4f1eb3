import { create } from "zustand";

/**
 * While accounts are deleted on their relays, nothing connects or registers: a relay that hears of an
 * identity again takes it back.
 */
export const useRelayPause = create<{ isPaused: boolean }>()(() => ({ isPaused: false }));

export const isRelayPaused = (): boolean => useRelayPause.getState().isPaused;
