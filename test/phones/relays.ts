import { type Network, type NetworkOptions, startNetwork } from "../../relay/network";
import { PushService } from "../../relay/pushService";
import { type Relay, startRelay } from "../../relay/relay";
import type { Phone } from "./phone";
import { endLater } from "./started";

export interface Relays extends Pick<Network, "official" | "selfHosted" | "findRelay"> {
  /** One more that is nobody's but its owner's. */
  startAnother(): Promise<Relay>;
  /** Those two, and the others. */
  readonly all: readonly Relay[];
  readonly pushService: PushService;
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

const nameOf = (index: number): string => String.fromCharCode(97 + index).repeat(56);

export async function startRelays(options: NetworkOptions["relay"] = {}): Promise<Relays> {
  const pushService = new PushService();
  const relay = { workBits: WORK_BITS, ...PINGS, pushService, ...options };
  const network = await startNetwork({ ports: [], relay });
  endLater(network.stop);
  const { official, selfHosted } = network;
  const others: Relay[] = [];
  const all = () => [official, selfHosted, ...others];
  const phones = new Set<Phone>();
  let aheadMs = 0;
  return {
    official,
    selfHosted,
    findRelay: (host, port) =>
      network.findRelay(host, port) ?? others.find(({ onion }) => onion === host)?.port,
    async startAnother() {
      const another = await startRelay({ ...relay, onion: `${nameOf(others.length)}.onion` });
      endLater(another.stop);
      another.jump(aheadMs);
      others.push(another);
      return another;
    },
    get all() {
      return all();
    },
    pushService,
    phones,
    get aheadMs() {
      return aheadMs;
    },
    async jump(ms) {
      aheadMs += ms;
      for (const each of all()) each.jump(ms);
      await Promise.all([...phones].map((phone) => phone.jump(ms)));
    },
  };
}
