/*
 * Builds a Tor module out of a bootstrap, HTTP calls and lanes that share one emitter, so whatever
 * they report reaches the listeners of `onEvent`. Each call runs through `guarded` under its
 * operation's name. Those that open a request, stream or lane also need the bootstrap to have
 * reached "on", so `start` has to come first. `module()` looks at each call which parts are set as
 * absent.
 */
import { guarded, isAbsent } from "../faults";
import { createBootstrap } from "./bootstrap";
import { createTorEmitter } from "./events";
import { createHttp } from "./http";
import { createLanes } from "./lanes";
import type { OrvelTorModule, TorService } from "./types";

const MAX_LOG_LINES = 200;
const FIRST_TRANSPORT_PORT = 47_000;
const OPTIONAL_METHODS = [
  "startTransports",
  "setTorConfig",
  "getBootstrap",
  "getTorLog",
] as const satisfies (keyof OrvelTorModule)[];

/** The Tor module's calls and events, over a gateway that carries onion hosts to local relays. */
export function createTorStandIn(gateway: () => string): TorService {
  const logLines: string[] = [];
  /** No line ever names a host, an address or a path. */
  const log = (line: string) => {
    // The slice leaves the time of day in UTC, such as "03:04:05".
    logLines.push(`${new Date().toISOString().slice(11, 19)} ${line}`);
    // Lines come in one at a time, so dropping one is enough to hold the limit.
    if (logLines.length > MAX_LOG_LINES) logLines.shift();
  };
  const emitter = createTorEmitter();
  const bootstrap = createBootstrap(emitter, log);
  const http = createHttp(emitter, gateway, log);
  const lanes = createLanes(emitter, gateway);
  const transports: string[] = [];

  const call = <T>(operation: keyof OrvelTorModule, work: () => T | Promise<T>) =>
    guarded("tor", operation, work);
  const callOverTor = <T>(operation: keyof OrvelTorModule, work: () => T | Promise<T>) =>
    call(operation, () => {
      // Throws until the bootstrap is at 100, so `work` isn't even begun.
      bootstrap.assertOn();
      return work();
    });

  const module: OrvelTorModule = {
    start: () => call("start", bootstrap.start),
    getStatus: () => call("getStatus", bootstrap.status),
    startTransports: (namesJson) =>
      call("startTransports", () => {
        const names: string[] = JSON.parse(namesJson);
        // The list only grows, so a name keeps its place and its port in later calls: the first
        // ever named gets 47,000, the second 47,001.
        for (const name of names) if (!transports.includes(name)) transports.push(name);
        const portOf = (name: string) => FIRST_TRANSPORT_PORT + transports.indexOf(name);
        return Object.fromEntries(names.map((name) => [name, portOf(name)]));
      }),
    setTorConfig: (linesJson) =>
      call("setTorConfig", () => {
        log(`Configuration of ${JSON.parse(linesJson).length} lines`);
        // The lines are only counted. What the call changes is that the lanes lose their
        // connections, as when the network is reset.
        lanes.drop();
      }),
    getBootstrap: () => call("getBootstrap", () => ({ progress: bootstrap.progress() })),
    getTorLog: () => call("getTorLog", () => [...logLines]),
    httpRequest: (...args) => callOverTor("httpRequest", () => http.request(...args)),
    httpDownload: (...args) => callOverTor("httpDownload", () => http.download(...args)),
    httpUpload: (...args) => callOverTor("httpUpload", () => http.upload(...args)),
    httpSubscribe: (...args) => callOverTor("httpSubscribe", () => http.subscribe(...args)),
    httpUnsubscribe: (id) => call("httpUnsubscribe", () => http.unsubscribe(id)),
    sioConnect: (id, url, authJson, eventsJson) =>
      callOverTor("sioConnect", () =>
        lanes.connect(id, url, JSON.parse(authJson), JSON.parse(eventsJson)),
      ),
    // Needs no finished bootstrap: without a connected lane `send` drops the message and doesn't
    // fail.
    sioEmit: (id, event, payloadJson, ackId) =>
      call("sioEmit", () => lanes.send(id, event, JSON.parse(payloadJson), ackId)),
    sioDisconnect: (id) => call("sioDisconnect", () => lanes.disconnect(id)),
  };

  return {
    module() {
      if (isAbsent("tor")) return null;
      const missing = OPTIONAL_METHODS.filter((name) => isAbsent(`tor.${name}`));
      if (missing.length === 0) return module;
      // Undefined hides the method that the spread has just copied, as in a build without it. The
      // shared `module` stays whole for later calls.
      return { ...module, ...Object.fromEntries(missing.map((name) => [name, undefined])) };
    },
    onEvent: emitter.onEvent,
  };
}
