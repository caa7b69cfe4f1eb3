import type { AppSource } from "./gateway";
import { startNetwork } from "./network";

/** Relays and app for people to try. Each port is a phone of its own. Returns what ends it all. */
export async function startAll({
  ports,
  ...app
}: AppSource & { ports: readonly number[] }): Promise<() => Promise<void>> {
  const network = await startNetwork({
    app,
    ports,
    relay: { keepLog: false },
    selfHosted: { mailWorkBits: 12 },
  });
  return network.stop;
}
