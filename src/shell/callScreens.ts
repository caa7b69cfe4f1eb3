import { type CallStatus, useCall } from "@/store/call";
import { type GroupCallStatus, useGroupCall } from "@/store/groupCall";
import { useNavigation } from "./navigation";

/** What is seen of the one call that there can be, of either kind. */

export interface Calls {
  status: CallStatus;
  /** Made small by the user. */
  isSmall: boolean;
  groupStatus: GroupCallStatus;
  /** Neither its group's chat nor its own page is open. */
  isGroupSmall: boolean;
}

export const CALL_SCREENS = ["incomingCall", "call", "incomingGroupCall", "groupCall"] as const;
export type CallScreenName = (typeof CALL_SCREENS)[number];

export const isCallScreen = (screen: string | null): screen is CallScreenName =>
  CALL_SCREENS.some((name) => name === screen);

export function useCalls(): Calls {
  const isGroupPageOpen = useNavigation((s) => s.stack.at(-1)?.name === "groupCall");
  return {
    status: useCall((s) => s.status),
    isSmall: useCall((s) => s.minimized),
    groupStatus: useGroupCall((s) => s.status),
    isGroupSmall: useGroupCall((s) => s.minimized) && !isGroupPageOpen,
  };
}

export const hasCall = ({ status, groupStatus }: Calls): boolean =>
  status !== "idle" || groupStatus !== "idle";

export function chooseCallScreen({ status, isSmall, groupStatus }: Calls): CallScreenName | null {
  if (status === "incoming-ringing") return "incomingCall";
  if (status !== "idle" && !isSmall) return "call";
  if (groupStatus === "ringing-in") return "incomingGroupCall";
  return groupStatus === "ringing-out" ? "groupCall" : null;
}

const OWN_STEPS: ReadonlySet<CallStatus | GroupCallStatus> = new Set<CallStatus | GroupCallStatus>([
  "outgoing-ringing",
  "ringing-out",
  "connecting",
  "in-call",
]);

/**
 * The floating bar. A call has one also while the lock, or another page, covers its screen: whoever
 * can be heard must always be able to mute and to hang up.
 */
export function chooseCallBar(calls: Calls, isCovered: boolean): "call" | "group" | null {
  if (OWN_STEPS.has(calls.status)) return calls.isSmall || isCovered ? "call" : null;
  if (OWN_STEPS.has(calls.groupStatus)) return calls.isGroupSmall || isCovered ? "group" : null;
  return null;
}
