/*
 * Draws the floating bar of a call, one-to-one or group, and brings that call back when the bar is
 * tapped. For a one-to-one call it is enough to end the minimised state, while a group call also
 * needs the chat of its group on top.
 */
import { FloatingCallBar } from "@/screens/calls/FloatingCallBar";
import { FloatingGroupCallBar } from "@/screens/calls/FloatingGroupCallBar";
import { useCall } from "@/store/call";
import { useGroupCall } from "@/store/groupCall";
import { useGroups } from "@/store/groups";
import { closeAllOf, push } from "./navigation";

interface CallBarProps {
  kind: "call" | "group";
  hidesName: boolean;
}

export function CallBar({ kind, hidesName }: CallBarProps) {
  return kind === "call" ? (
    <FloatingCallBar hidesName={hidesName} onExpand={openCall} />
  ) : (
    <FloatingGroupCallBar hidesName={hidesName} onExpand={openCalledGroup} />
  );
}

const openCall = (): void => useCall.getState().setMinimized(false);

function openCalledGroup(): void {
  const { groupId, setMinimized } = useGroupCall.getState();
  setMinimized(false);
  const group = useGroups.getState().groups.find(({ id }) => id === groupId);
  // Without the group in the store there is no chat to open, but the call is no longer minimised.
  if (!group) return;
  closeAllOf(group.id); // its chat may be open already, below other screens
  push({ name: "groupChat", group });
}
