import type { Socket } from "socket.io";
import { type Fields, fieldsOf, Refusal } from "./input";
import type { TestControls } from "./testControls";

export type Answer = { ok: boolean; error?: string } & Fields;

/** What a client may send, by event. The answer goes out when the client asked for one. */
export type LaneEvents = Record<string, (payload: Fields) => Answer>;

export const DONE: Answer = { ok: true };

/** Serves a client's events one by one. What it can't or mustn't do is answered with an error. */
export function serveLane(
  socket: Socket,
  controls: TestControls,
  eventsNow: () => LaneEvents,
): void {
  socket.on("error", () => {});
  socket.onAny(async (event: string, ...args: unknown[]) => {
    const last = args.at(-1);
    const acknowledge = typeof last === "function" ? last : undefined;
    const note = (answer: Answer) => {
      if (answer.ok && event.startsWith("envelope")) controls.taken.add(fieldsOf(args[0]).id);
      return answer;
    };
    const answer = await controls.run<Answer>(
      event,
      args[0],
      () => note(answerTo(eventsNow(), event, args[0])),
      (how) => note((how.answer as Answer) ?? { ok: false, error: "spoilt" }),
    );
    if (!answer) return;
    if (acknowledge) acknowledge(answer);
    else if (!answer.ok) refuse(socket, String(answer.error), event);
  });
}

export function refuse(socket: Socket, code: string, event: string): void {
  socket.emit("error_msg", { code, for: event });
}

function answerTo(events: LaneEvents, event: string, payload: unknown): Answer {
  try {
    const handle = Object.hasOwn(events, event) ? events[event] : undefined;
    if (!handle) throw new Refusal("not_allowed");
    return handle(fieldsOf(payload));
  } catch (error) {
    const { code, details } = error instanceof Refusal ? error : new Refusal("malformed");
    return { ok: false, error: code, ...details };
  }
}
