import type { Identity } from "@/crypto/identity";
import { noteError } from "@/net/diagnostics";
import { noteCalleeOffline, showAlert, translate } from "@/runtime/services";
import { useConnection } from "@/store/connection";
import { useIdentity } from "@/store/identity";
import { useMessages } from "@/store/messages";
import { isDuress } from "@/store/shownData";
import { isRecord, isText } from "@/utils/json";
import { takeRekeyDistribution } from "../groups/rekey";
import { deliver } from "../receiving/delivery";
import { parseReceivedEnvelope } from "../receiving/envelope";
import { handleIncoming, handleIncomingV2 } from "../receiving/intake";
import { getSocket, isConnected, type RelaySocket } from "../relaySocket";
import { redial } from "./reconnect";

/** What the home relay still keeps for the user: it sends all of it at each login. */
const waiting = new Set<string>();

export const hasMailWaiting = (): boolean => waiting.size > 0;

/** What the relay sends to a logged-in identity, as far as it concerns the engine itself. */
export function listenToRelay(socket: RelaySocket, identity: Identity): void {
  socket.on("auth:challenge", () => waiting.clear());
  socket.on("error_msg", (payload) => void noteRefusal(socket, payload));
  socket.on("msg:delivered", noteDelivery);
  socket.on("group:rekey_dist", (payload) => {
    takeRekeyDistribution(identity, payload).catch(() => {}); // it comes again at the next login
  });
  const receive = (event: string, handle: typeof handleIncoming) =>
    socket.on(event, (payload) => {
      const envelope = parseReceivedEnvelope(payload);
      if (!envelope) return;
      const handler = (one: typeof envelope) => handle(one, identity);
      waiting.add(envelope.id);
      const acknowledge = () => {
        if (!waiting.delete(envelope.id)) return; // it came twice, or comes again
        socket.emit("envelope:ack", { id: envelope.id });
      };
      void deliver({ envelope, handler, acknowledge });
    });
  receive("envelope", handleIncoming);
  receive("envelope:v2", handleIncomingV2);
}

export function noteDelivery(payload: unknown): void {
  if (!isRecord(payload)) return;
  const { msgId, to } = payload;
  if (!isText(msgId) || !isText(to)) return;
  void useMessages
    .getState()
    .updateDelivery(to, msgId, "delivered")
    .catch(() => {});
}

async function noteRefusal(socket: RelaySocket, payload: unknown): Promise<void> {
  const { code, for: event } = isRecord(payload) ? payload : {};
  if (code === "peer_offline") {
    if (event !== "call:invite") return;
    noteCalleeOffline();
    showAlert(translate("contacts.offlineTitle"), translate("contacts.offlineDesc"));
    return;
  }
  noteError("relay", payload);
  if (code === "unknown_identity") await registerAgain(socket);
}

/** The relay has lost our registration, or never had it. */
export async function registerAgain(socket: RelaySocket): Promise<void> {
  if (isDuress()) return; // the decoy is known to nobody
  await useIdentity
    .getState()
    .retryPublish(true)
    .catch(() => {});
  if (getSocket() !== socket) return; // closed meanwhile, perhaps for another profile's
  const { publishStatus } = useIdentity.getState();
  if (publishStatus === "published") {
    if (!isConnected()) redial(socket); // some relays let us in without that
  } else if (publishStatus === "failed") useConnection.getState().setOnline(false);
}
