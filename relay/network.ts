import { OFFICIAL_ONION } from "@/config";
import { type AppSource, createGateway, type FindRelay, type Gateway } from "./gateway";
import { type Relay, type RelayOptions, startRelay } from "./relay";

/** Of an independent relay, for contacts and homes away from the official one. */
export const SELF_HOSTED_ONION = "wxhf72t5l5s5k567n2iyefvwdipyeadpm6gu6faeuxyidvebhzrzddid.onion";

/** The onion hosts' ports that a relay answers on. */
const RELAY_PORTS = [80, 8090];

export interface NetworkOptions {
  app?: AppSource;
  /** One gateway each; a single one on a free port when there are none. */
  ports?: readonly number[];
  /** For both relays. */
  relay?: Omit<RelayOptions, "onion">;
  selfHosted?: Omit<RelayOptions, "onion">;
}

export interface Network {
  official: Relay;
  selfHosted: Relay;
  /** Of the gateways: "http://127.0.0.1:<port>". */
  addresses: string[];
  /** For gateways of one's own. */
  findRelay: FindRelay;
  stop(): Promise<void>;
}

/** Two relays, and the gateways through which phones find them. */
export async function startNetwork(options: NetworkOptions = {}): Promise<Network> {
  const official = await startRelay({ ...options.relay, onion: OFFICIAL_ONION });
  const selfHosted = await startRelay({
    name: "Self-hosted relay",
    ...options.relay,
    ...options.selfHosted,
    onion: SELF_HOSTED_ONION,
  });
  const relays = [official, selfHosted];
  const findRelay: FindRelay = (host, port) =>
    RELAY_PORTS.includes(port) ? relays.find(({ onion }) => onion === host)?.port : undefined;

  const gateways: Gateway[] = [];
  const stop = async () => {
    await Promise.all([...gateways, ...relays].map((server) => server.stop()));
  };
  try {
    const addresses: string[] = [];
    for (const wanted of options.ports ?? [0]) {
      const gateway = createGateway(findRelay, options.app);
      addresses.push(`http://127.0.0.1:${await gateway.listen(wanted)}`);
      gateways.push(gateway);
    }
    return { official, selfHosted, addresses, findRelay, stop };
  } catch (error) {
    await stop();
    throw error;
  }
}
