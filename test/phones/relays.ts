import { type Network, type NetworkOptions, startNetwork } from "../../relay/network";
import type { Phone } from "./phone";
import { endLater } from "./started";

export interface Relays extends Pick<Network, "official" | "selfHosted" | "findRelay"> {
  readonly phones: Set<Phone>;
  readonly aheadMs: number;
  /**
   * Time passes for the relays and for every phone that runs on them, started now or later. Less
   * than a minute leaves the connections as they are.
   */
  jump(ms: number): Promise<void>;
}

/** Little work for a registration, so that phones are up at once. */
const WORK_BITS = 4;
const PINGS = { pingIntervalMs: 100, pingTimeoutMs: 60_000 };

export async function startRelays(options: NetworkOptions["relay"] = {}): Promise<Relays> {
  const network = await startNetwork({
    ports: [],
    relay: { workBits: WORK_BITS, ...PINGS, ...options },
  });
  endLater(network.stop);
  const { official, selfHosted, findRelay } = network;
  const phones = new Set<Phone>();
  let aheadMs = 0;
  return {
    official,
    selfHosted,
    findRelay,
    phones,
    get aheadMs() {
      return aheadMs;
    },
    async jump(ms) {
      aheadMs += ms;
      official.jump(ms);
      selfHosted.jump(ms);
      await Promise.all([...phones].map((phone) => phone.jump(ms)));
    },
  };
}
