import { isLoopbackUrl } from "@/utils/loopback";
import app from "../app.json";

/** The settings of a build. Who runs relays of their own puts their addresses here. */

export const APP_VERSION: string = app.expo.version || "0.0.0";

export const OFFICIAL_ONION = "uikybzlbn4vbt72gkufbvr4p272vhe7pkytc7h47sagifia2qlcpnead.onion";
/** Empty in a build that reaches the official relay without Tor. */
export const ONION_URL = `http://${OFFICIAL_ONION}`;
export const SERVER_URL = "https://relay.corvane.example";
const RELAY_URL = SERVER_URL;

/** For calls, where the relay gives no server of its own. */
export const TURN_SERVER_URL: string = "turn:turn.corvane.example:3478";

/** The app's page in the store. */
export const STORE_URL = "https://store.example/apps/corvane";
/** Where people who don't have the app get it. */
export const DOWNLOAD_URL = "https://corvane.example/download";
/** Pages that the settings open. */
export const PRIVACY_POLICY_URL = "https://corvane.example/privacy";
export const TERMS_URL = "https://corvane.example/terms";
export const DONATION_URL = "https://corvane.example/donate";
export const SOURCE_URL = "https://code.example/corvane";
/** How to run a relay of one's own. */
export const SELFHOST_GUIDE_URL = "https://corvane.example/selfhost.html";
/** Where people report abuse, with their own mail app. */
export const REPORT_EMAIL = "abuse@corvane.example";
/** Opens a place on a map, outside the app. */
export const MAP_SEARCH_URL = "https://maps.example/maps/search/";
/** An app that can wake this one, by its package name and its page in a free catalogue. */
export const NTFY_PACKAGE = "io.heckel.ntfy";
export const NTFY_FDROID_URL = "https://f-droid.org/packages/io.heckel.ntfy/";
/** The web origin whose links open the app. */
export const UNIVERSAL_LINK_HOST = SERVER_URL;

/** Contacts on other relays, and a home relay of one's own. */
export const FEDERATION = true;
export const SEALED_TRANSPORT_VERSION: string = "v2";
export const MAILBOX_ENABLED = true;
export const DISTRIBUTION: "play" | "foss" = "play";
export const REMOTE_PUSH_ENABLED = true;

/**
 * Placeholders on addresses that lead nowhere: a release puts the Tor Project's published lines in
 * their place.
 */
export const BUILT_IN_BRIDGES: Record<"snowflake" | "obfs4" | "meek", readonly string[]> = {
  snowflake: [
    "snowflake 192.0.2.3:80 CCD93D367592B457E8F77E5FBE5BBA5385AB94A4 fingerprint=CCD93D367592B457E8F77E5FBE5BBA5385AB94A4 url=https://broker.example/ fronts=front-1.example,front-2.example ice=stun:stun-1.example:3478,stun:stun-2.example:3478 utls-imitate=hellorandomizedalpn",
    "snowflake 192.0.2.4:80 7995E45444EF7422A92DC9D99B981476A1F53E28 fingerprint=7995E45444EF7422A92DC9D99B981476A1F53E28 url=https://broker.example/ fronts=front-1.example,front-2.example ice=stun:stun-1.example:3478,stun:stun-2.example:3478 utls-imitate=hellorandomizedalpn",
  ],
  obfs4: [
    "obfs4 192.0.2.10:443 9D892EB861534926614A7DF5023D2011BF1D7A08 cert=dGbHJOVPoW5UangQBgliyphUdnVYcaMNABr22onU1M/bnvJyRZjeVwIYX+qxSVPkswyyfg iat-mode=0",
    "obfs4 192.0.2.11:80 9F86722CA2A8E62EA4C01EBCDFA81563976CFE2D cert=JUHMQvbkuacmr4DSf6e1/rxoV7yC7m3l5gKPodtEAyl/CbzcyUyHNesg94WfGHEn7w9iXg iat-mode=0",
    "obfs4 192.0.2.12:8443 0235BBAAEE78DDD9CDA3F31AB1A9570C141A6C72 cert=ySsm0TsC7rzfBjivxy2HJXBM51/JRqRjniactDeYYx0SF1wSe/QyL86yFb5xrUWiaGYRdg iat-mode=0",
    "obfs4 192.0.2.13:9001 122CEE0B5A6149710318C25138B79F5DB23629C7 cert=VZLq/E/cC1Rbx8/deqfqOH7o6hKFdJd3hENIjnk8FTOMlbM0QJusjuD/P2f90nvvul3+kw iat-mode=0",
    "obfs4 192.0.2.14:443 68235F32B4CD518455BFD51467C3CFB6419C3339 cert=tPpRVuCMBFOfrwK5lWl63CSqQVfYnQvAJVy63fLu4L8FgOXjcSdugTNNRVrLCT4ZOeOaOw iat-mode=0",
    "obfs4 192.0.2.15:27015 E4B772CBCEA7FD2E9BE3622FAB81A72C2B8214C6 cert=i47hJmlxzveTJjS02IPFFd2bRf+JsZlrVzaVnCaFgy/whrBh//vEBBfq0jjGj+Q7bjPp3g iat-mode=0",
    "obfs4 192.0.2.16:46089 2622733ECDCB29F2ACC5AF68F1D352AC19720524 cert=1iyw4/h62dvtDZNAqrgP/3GaOk0823qjTl5bKxrYEA4lnE+ocR4JZIBTXy0bde75hYO9Rg iat-mode=0",
  ],
  meek: [
    "meek_lite 192.0.2.20:80 url=https://meek.example front=front.example utls=HelloRandomizedALPN",
  ],
};

export function assertSecure(name: string, url: string): void {
  if (/^https:\/\//i.test(url) || isLoopbackUrl(url)) return;
  throw new Error(`[config] insecure ${name} in a production build: ${url}`);
}

assertSecure("SERVER_URL", SERVER_URL);
assertSecure("RELAY_URL", RELAY_URL);
