import { tor } from "@/platform/tor";
import { asApp, asService } from "./clock";

/** On a phone, Tor is no part of the app: it goes on while that is in the background. */
export function separateTor(): void {
  const module = tor.module() as unknown as Record<string, (...args: unknown[]) => unknown>;
  for (const [name, call] of Object.entries(module)) {
    module[name] = (...args) => asService(() => call(...args));
  }
  const { onEvent } = tor;
  tor.onEvent = (name, listener) => onEvent(name, (event) => asApp(() => listener(event)));
}
