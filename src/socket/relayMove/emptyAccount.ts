import type { Identity } from "@/crypto/identity";
import { TorSioSocket } from "@/net/torSocket";
import { namedTimers } from "@/platform/time/namedTimers";
import { isRecord } from "@/utils/json";
import { answerChallenge } from "../connection/challenge";
import { noteDelivery } from "../connection/relayEvents";
import { parseReceivedEnvelope } from "../receiving/envelope";
import { handleIncoming, handleIncomingV2 } from "../receiving/intake";

const EVENTS = [
  "auth:challenge",
  "auth:ok",
  "error_msg",
  "msg:delivered",
  "envelope",
  "envelope:v2",
];
/** For a relay that answers before it has read all that it keeps. */
const QUIET_MS = 5_000;
const VISIT_LIMIT_MS = 180_000;
/** A relay that is gone for good would be dialled all that time, at every visit. */
const LOGIN_LIMIT_MS = 45_000;

/** End the visits that are under way. */
const endings = new Set<() => void>();

export function endVisits(): void {
  for (const end of [...endings]) end();
}

/**
 * Fetches what waits under the user's name at another relay than the home relay: contacts who don't
 * know of the move yet write there. True when nothing was left.
 */
export function emptyAccount(baseUrl: string, identity: Identity): Promise<boolean> {
  const auth = { orvelId: identity.orvelId, platform: "mobile", ackDelivery: true };
  const socket = new TorSioSocket(baseUrl, auth, EVENTS, "control");
  const timers = namedTimers<"limit" | "quiet">();
  let isIn = false;
  let received = 0;
  let inHand = 0;
  let left = 0;
  let isAsking = false;
  return new Promise((resolve) => {
    const end = (isEmpty: boolean) => {
      endings.delete(giveUp);
      timers.clear();
      socket.removeAllListeners().disconnect();
      resolve(isEmpty);
    };
    const giveUp = () => end(false);
    endings.add(giveUp);
    // Silence says nothing: the relay may be slow, or the connection dead. But it sends what waits at the
    // login, before it answers any request. With no mail before the answer, that was all.
    const askForRest = () => {
      if (!isIn || inHand > 0 || isAsking) return;
      isAsking = true;
      const known = received;
      socket.timeout(VISIT_LIMIT_MS).emit("device:list", {}, (error) => {
        isAsking = false;
        if (error) return; // the visit has ended by then
        if (received > known) askForRest();
        else timers.setLimit("quiet", QUIET_MS, () => end(left === 0));
      });
    };
    const receive = async (payload: unknown, handle: typeof handleIncoming) => {
      const envelope = parseReceivedEnvelope(payload);
      if (!envelope) return;
      timers.clear("quiet");
      received++;
      inHand++;
      const outcome = await handle(envelope, identity).catch(() => "retry" as const);
      if (outcome === "retry") left++;
      else socket.emit("envelope:ack", { id: envelope.id });
      inHand--;
      askForRest();
    };

    timers.setLimit("limit", LOGIN_LIMIT_MS, giveUp);
    socket.on("disconnect", giveUp);
    socket.on("auth:challenge", (challenge) => {
      try {
        socket.emit("auth:response", answerChallenge(challenge, identity));
      } catch {
        giveUp();
      }
    });
    socket.on("auth:ok", () => {
      if (!isIn) timers.setLimit("limit", VISIT_LIMIT_MS, giveUp);
      isIn = true;
      askForRest();
    });
    socket.on("error_msg", (payload) => {
      if (isRecord(payload) && payload.code === "unknown_identity") end(true); // no account any more
    });
    socket.on("msg:delivered", noteDelivery);
    socket.on("envelope", (payload) => void receive(payload, handleIncoming));
    socket.on("envelope:v2", (payload) => void receive(payload, handleIncomingV2));
  });
}
