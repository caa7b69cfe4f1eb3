/**
 * Describes how the app talks to the phone's Tor module: calls go through the object that
 * `module()` gives, and what happens later arrives at the listeners of `onEvent`. Many results are
 * `unknown` and events are loose records, so a caller has to check their shape before use.
 */
export type TorEventName =
  "OrvelTorStatus" | "OrvelTorBootstrapProgress" | "OrvelTorHttp" | "OrvelTorSio";

/** The phone's Tor module. Structured values cross it as JSON text. */
export interface OrvelTorModule {
  start(): Promise<unknown>;
  getStatus(): Promise<unknown>;
  startTransports(...args: unknown[]): Promise<unknown>;
  setTorConfig(...args: unknown[]): Promise<unknown>;
  getBootstrap(): Promise<unknown>;
  getTorLog(): Promise<unknown>;
  httpRequest(url: string, method: string, headersJson: string, body: string): Promise<string>;
  httpDownload(...args: unknown[]): Promise<string>;
  httpUpload(...args: unknown[]): Promise<string>;
  /**
   * The caller picks the id, and the same one ends the stream in `httpUnsubscribe`.
   */
  httpSubscribe(id: string, url: string): Promise<unknown>;
  httpUnsubscribe(id: string): Promise<unknown>;
  sioConnect(laneId: string, url: string, authJson: string, eventsJson: string): Promise<unknown>;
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
  onEvent(name: TorEventName, listener: (event: Record<string, unknown>) => void): () => void;
}
