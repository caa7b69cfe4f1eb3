export interface TorStatus {
  /** "on" means that Tor is usable. */
  state: string;
  socksPort: number;
}

export interface TorEvents {
  OrvelTorStatus: TorStatus;
  /** 0 to 100. */
  OrvelTorBootstrapProgress: { progress: number };
  /** Of the stream `id`. `line` holds the error's text for "error". */
  OrvelTorHttp: { id: string; event: "line" | "error" | "close"; line: string };
  /** Of the lane `id`. `args` is the JSON text of the argument list. */
  OrvelTorSio: { id: string; event: string; args: string };
}
export type TorEventName = keyof TorEvents;

/**
 * The phone's Tor module. Structured values cross it as JSON text. The optional methods are
 * missing in some builds, and what the module answers is checked by the caller.
 *
 * Relays speak plain HTTP, which Tor encrypts. Release builds forbid it, but for ".onion": see
 * "plugins/networkSecurityConfig.xml".
 *
 * A request fails when its answer is longer than 128 MiB: a hostile relay could send one that never
 * ends.
 */
export interface OrvelTorModule {
  /** The present status when Tor runs already. May end while the bootstrap goes on. */
  start(): Promise<TorStatus>;
  getStatus(): Promise<TorStatus>;
  /** Starts pluggable transports; gives the SOCKS port of each one's client. */
  startTransports?(namesJson: string): Promise<Record<string, number>>;
  /** Takes torrc lines, also while Tor runs. Sending them again resets its network. */
  setTorConfig?(linesJson: string): Promise<unknown>;
  getBootstrap?(): Promise<{ progress: number }>;
  getTorLog?(): Promise<unknown>;
  /** Answers with the JSON text of {status, body}. */
  httpRequest(url: string, method: string, headersJson: string, body: string): Promise<string>;
  /** Writes the body to the file, whose folder must exist; answers with the JSON text of {status}. */
  httpDownload(url: string, toFile: string, headersJson: string): Promise<string>;
  /** POSTs the file's bytes; answers with the JSON text of {status, body}. */
  httpUpload(url: string, fromFile: string, headersJson: string): Promise<string>;
  /** Opens a stream of lines, reported as "OrvelTorHttp". */
  httpSubscribe(streamId: string, url: string): Promise<unknown>;
  httpUnsubscribe(streamId: string): Promise<unknown>;
  /** Opens a lane that reconnects by itself, reported as "OrvelTorSio". */
  sioConnect(laneId: string, url: string, authJson: string, eventsJson: string): Promise<unknown>;
  /** With an `ackId` the answer comes back as the lane's event "__ack:<ackId>". */
  sioEmit(
    laneId: string,
    event: string,
    payloadJson: string,
    ackId: string | null,
  ): Promise<unknown>;
  sioDisconnect(laneId: string): Promise<unknown>;
}

export interface TorService {
  /** Null where the module is missing. */
  module(): OrvelTorModule | null;
  /** Returns the function that stops listening. */
  onEvent<Name extends TorEventName>(
    name: Name,
    listener: (event: TorEvents[Name]) => void,
  ): () => void;
}
