import { pause } from "@/platform/time/pause";
import { untilState } from "@/platform/time/untilState";
import { useCall } from "@/store/call";

/** Its line in the chat and its notification are still being written then. */
const CALL_ENDS_MS = 1_000;
/** A call that rings ends by itself before that. */
const RINGING_LIMIT_MS = 60_000;

/**
 * For the end of work without a screen: a process that ends now would leave the notification of a call
 * that nobody can take any more.
 */
export async function untilRung(): Promise<void> {
  if (useCall.getState().status !== "incoming-ringing") return;
  await untilState(useCall, ({ status }) => status !== "incoming-ringing", RINGING_LIMIT_MS);
  await pause(CALL_ENDS_MS);
}
