import type { Socket } from "socket.io";
import { CALL_SIGNAL_EVENTS, type CallSignalEvent } from "@/types/callSignals";
import { type Fields, fieldsOf, recordsOf, textOf } from "./input";
import { DONE, type LaneEvents, refuse } from "./lane";

/** Passed on at once or not at all: nothing of a call waits. */

/** One box for each recipient, in `items`. */
const TO_MANY: readonly CallSignalEvent[] = ["group_call:channel", "group_call:hangup"];
const TO_ONE = CALL_SIGNAL_EVENTS.filter((event) => !TO_MANY.includes(event));

const MAX_RECIPIENTS = 1024;

/** Hands an event to somebody's connections. False when there are none. */
type Push = (orvelId: string, event: string, payload: Fields) => boolean;

export function callEvents(socket: Socket, push: Push): LaneEvents {
  const events: LaneEvents = {};
  for (const event of TO_ONE) {
    events[event] = (payload) => {
      const { to: _, ...signal } = payload;
      const hasArrived = push(textOf(payload, "to"), event, signal);
      if (!hasArrived && event === "call:invite:v2") refuse(socket, "peer_offline", "call:invite");
      return DONE;
    };
  }
  for (const event of TO_MANY) {
    events[event] = (payload) => {
      const { items: _, ...base } = payload;
      for (const item of recordsOf(payload, "items", MAX_RECIPIENTS)) {
        const { to, ...box } = fieldsOf(item);
        push(String(to), event, { ...base, ...box });
      }
      return DONE;
    };
  }
  return events;
}
