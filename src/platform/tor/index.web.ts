import { createTorStandIn } from "./standIn";

/** Where there is no Tor module: the server of the page, in Node the gateway, plays the network. */
export const tor = createTorStandIn(
  () => globalThis.location?.origin ?? String(process.env.GATEWAY),
);
