/*
 * Draws a group call that rings on the shared RingingPage and sounds the ringtone for as long as
 * it is mounted. The group's name and the initiator come from the group call store, and useMember
 * turns the initiator into a name and a colour, which tints both the backdrop and the emblem. The
 * screen doesn't touch the call itself: a button starts its sound and then runs onAccept or
 * onReject.
 */
import { useEffect } from "react";
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { Icon } from "@/components/Icon";
import { SoundFX } from "@/sound/soundFX";
import { useGroupCall } from "@/store/groupCall";
import { VAULT_DARK as t } from "@/theme";
import { CallButton } from "../CallButton";
import { RingingPage } from "../incoming/RingingPage";
import { useMember } from "./member";

interface IncomingGroupCallScreenProps {
  onAccept: () => void;
  onReject: () => void;
}

/** Group calls are joined from their chat; this serves one that rings. */
export function IncomingGroupCallScreen({ onAccept, onReject }: IncomingGroupCallScreenProps) {
  const { t: translate } = useTranslation();
  const groupName = useGroupCall((s) => s.groupName);
  // Without an initiator useMember answers "?" and no colour, so the page still has a caller line
  // and falls back to the accent.
  const caller = useMember(useGroupCall((s) => s.initiator));
  const color = caller.color ?? t.accent;
  // The empty list ties the ringtone to mounting and unmounting; a change of name or colour
  // meanwhile doesn't start it again.
  useEffect(() => {
    void SoundFX.callIncoming();
    return () => void SoundFX.stopAll();
  }, []);
  // Builds a press handler. The sound isn't awaited, so the answer to the call doesn't wait for
  // playback.
  const after = (sound: () => Promise<void>, act: () => void) => () => {
    void sound();
    act();
  };
  return (
    <RingingPage
      color={color}
      picture={
        <View style={[styles.emblem, { backgroundColor: color }]}>
          <Icon name="Users" size={56} color={t.bg} />
        </View>
      }
      name={groupName || translate("groupCall.groupCall")}
      lines={[
        `${translate("groupCall.callerLabel")} ${caller.name}`,
        `${translate("call.audio")} · E2EE MESH · CURVE25519 · SRTP`,
      ]}
      buttons={
        <>
          <CallButton
            t={t}
            icon="Phone"
            isHangup
            size={70}
            color={t.danger}
            label={translate("incomingCall.decline")}
            onPress={after(SoundFX.callEnded, onReject)}
          />
          <CallButton
            t={t}
            icon="Phone"
            size={70}
            color={t.accent}
            label={translate("incomingCall.accept")}
            onPress={after(SoundFX.callConnected, onAccept)}
          />
        </>
      }
    />
  );
}

const styles = StyleSheet.create({
  emblem: {
    width: 132,
    height: 132,
    borderRadius: 66,
    alignItems: "center",
    justifyContent: "center",
  },
});
