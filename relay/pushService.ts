import { PUSH_SERVICE } from "@/platform/unifiedPush/standIn";

type Receiver = (endpoint: string) => void;

/** Runs beside the relays, and carries empty messages to whoever has given out an endpoint. */
export class PushService {
  private readonly receivers = new Set<Receiver>();

  /** Nothing leaves for any other server, whatever a client calls its endpoint. */
  push(endpoint: string): void {
    if (!endpoint.startsWith(PUSH_SERVICE)) return;
    for (const receive of this.receivers) receive(endpoint);
  }

  /** For the apps that keep a connection to it. Returns the function that ends it. */
  receive(receiver: Receiver): () => void {
    this.receivers.add(receiver);
    return () => void this.receivers.delete(receiver);
  }
}
