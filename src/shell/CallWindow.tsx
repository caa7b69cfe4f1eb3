import { type ReactNode, useEffect } from "react";
import { Keyboard, Modal, StatusBar, StyleSheet, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { acceptGroupCall, declineGroupCall } from "@/calls/group";
import { acceptCall, endCall } from "@/calls/oneToOne";
import { CallScreen } from "@/screens/calls/CallScreen";
import { GroupCallScreen } from "@/screens/calls/group/GroupCallScreen";
import { IncomingGroupCallScreen } from "@/screens/calls/group/IncomingGroupCallScreen";
import { IncomingCallScreen } from "@/screens/calls/IncomingCallScreen";
import { useCall } from "@/store/call";
import { useGroupCall } from "@/store/groupCall";
import type { CallScreenName } from "./callScreens";

/** The window goes by itself once the call is forgotten. */
const nothing = (): void => {};

const ofRingingGroup = (answer: (callId: string, callerId: string) => unknown): void => {
  const { callId, initiator } = useGroupCall.getState();
  if (callId && initiator) void answer(callId, initiator);
};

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

/** Lies also over the sheets and dialogs that were open when it rang. Black in both palettes. */
export function CallWindow({ screen }: { screen: CallScreenName }) {
  const { top, bottom } = useSafeAreaInsets();
  useEffect(Keyboard.dismiss, []);
  return (
    <Modal statusBarTranslucent visible animationType="none" onRequestClose={nothing}>
      <StatusBar barStyle="light-content" />
      {/* A page gives the focus to what comes first: a key that was meant for a text declines no call. */}
      <View tabIndex={-1} style={styles.focus} />
      <View style={styles.desk}>
        <View style={[styles.phone, { paddingTop: top, paddingBottom: bottom }]}>
          {SCREENS[screen]()}
        </View>
      </View>
    </Modal>
  );
}

const styles = StyleSheet.create({
  focus: { position: "absolute", width: 0, height: 0 },
  desk: { flex: 1, alignItems: "center", backgroundColor: "#000000" },
  phone: { flex: 1, width: "100%", maxWidth: 480, overflow: "hidden" },
});
