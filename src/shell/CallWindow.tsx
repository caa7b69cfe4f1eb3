/*
 * Puts the screen of a one-to-one or group call into a black window over the app and ties its
 * buttons to the call functions. The caller decides which screen it is, and SCREENS holds a
 * function that draws it. Minimising and answering a group read the call stores at the moment of
 * the tap, not when the screen was drawn.
 */
import type { ReactNode } from "react";
import { StatusBar, StyleSheet } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { acceptGroupCall, declineGroupCall } from "@/calls/group";
import { acceptCall, endCall } from "@/calls/oneToOne";
import { NewButtons } from "@/components/NewButtons";
import { CallScreen } from "@/screens/calls/CallScreen";
import { GroupCallScreen } from "@/screens/calls/group/GroupCallScreen";
import { IncomingGroupCallScreen } from "@/screens/calls/group/IncomingGroupCallScreen";
import { IncomingCallScreen } from "@/screens/calls/IncomingCallScreen";
import { useCall } from "@/store/call";
import { useGroupCall } from "@/store/groupCall";
import { CoverWindow } from "./CoverWindow";
import type { CallScreenName } from "./callScreens";

/** The window goes by itself once the call is forgotten. */
const nothing = (): void => {};

/**
 * Shared by accepting and declining, which take the same two ids. With either one missing, the tap
 * does nothing.
 */
const ofRingingGroup = (answer: (callId: string, callerId: string) => unknown): void => {
  const { callId, initiator } = useGroupCall.getState();
  if (callId && initiator) void answer(callId, initiator);
};

/**
 * As a full Record, it doesn't compile while a CallScreenName has no screen here.
 */
const SCREENS: Record<CallScreenName, () => ReactNode> = {
  incomingCall: () => (
    <IncomingCallScreen
      onAccept={() => void acceptCall().catch(() => {})} // it rings on
      onReject={() => endCall("declined")}
    />
  ),
  call: () => (
    <CallScreen onClose={nothing} onMinimize={() => useCall.getState().setMinimized(true)} />
  ),
  incomingGroupCall: () => (
    <IncomingGroupCallScreen
      onAccept={() => ofRingingGroup(acceptGroupCall)}
      onReject={() => ofRingingGroup(declineGroupCall)}
    />
  ),
  groupCall: () => <GroupCallScreen onClose={nothing} />,
};

/** Black in both palettes. */
export function CallWindow({ screen }: { screen: CallScreenName }) {
  // CoverWindow pads only the top, so the room at the bottom is added here. The key below mounts
  // the buttons anew when one call screen follows another.
  const { bottom } = useSafeAreaInsets();
  return (
    <CoverWindow ground="#000000">
      <StatusBar barStyle="light-content" />
      <NewButtons key={screen} style={[styles.screen, { paddingBottom: bottom }]}>
        {SCREENS[screen]()}
      </NewButtons>
    </CoverWindow>
  );
}

const styles = StyleSheet.create({ screen: { flex: 1 } });
