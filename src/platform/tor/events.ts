/*
 * Hands each event synchronously to the listeners kept under its name.
 */
import type { TorEventName, TorEvents, TorService } from "./types";

type Listener = (event: TorEvents[TorEventName]) => void;

export interface TorEmitter {
  emit<Name extends TorEventName>(name: Name, event: TorEvents[Name]): void;
  onEvent: TorService["onEvent"];
}

export function createTorEmitter(): TorEmitter {
  const listeners = new Map<TorEventName, Set<Listener>>();
  return {
    emit(name, event) {
      // The round runs over a copy, so a listener removed meanwhile is still called.
      for (const listener of [...(listeners.get(name) ?? [])]) listener(event);
    },
    onEvent(name, listener) {
      // A fresh wrapper lets the same listener be added twice and each be removed alone.
      const own: Listener = (event) => listener(event as Parameters<typeof listener>[0]);
      listeners.set(name, (listeners.get(name) ?? new Set<Listener>()).add(own));
      return () => void listeners.get(name)?.delete(own);
    },
  };
}
