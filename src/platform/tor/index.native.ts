/*
 * Offers the phone's native Tor module as a `TorService`. Where the build lacks it, `module()`
 * gives null, and `onEvent` listens to nothing but still returns a function that can be called.
 */
import { requireOptionalNativeModule } from "expo";
import type { OrvelTorModule, TorEventName, TorEvents, TorService } from "./types";

interface EventSource {
  addListener<Name extends TorEventName>(
    name: Name,
    listener: (event: TorEvents[Name]) => void,
  ): { remove(): void };
}

const native = requireOptionalNativeModule<OrvelTorModule & EventSource>("OrvelTor");

export const tor: TorService = {
  module: () => native,
  onEvent(name, listener) {
    const subscription = native?.addListener(name, listener);
    return () => subscription?.remove();
  },
};
