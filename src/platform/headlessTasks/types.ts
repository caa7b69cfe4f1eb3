/**
 * Work that a native service starts by name, without the interface. The service has to give it the time
 * that it takes: after it, Android stops the app's timers.
 */
export interface HeadlessTasks {
  register(name: string, run: () => Promise<void>): void;
}
