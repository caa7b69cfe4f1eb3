/*
 * Lays out the buttons of a running one-to-one call and holds the sheet and the dialog that lead
 * to its fingerprint. Mute, camera and hang-up act on the call through `@/calls/oneToOne`, and the
 * row follows what the store then says. Which buttons appear depends on the kind of call, the
 * phone and the size of letters. The fingerprint comes from outside and is only passed on.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { endCall, toggleCamera, toggleMute } from "@/calls/oneToOne";
import { BottomSheet } from "@/components/BottomSheet";
import { Icon } from "@/components/Icon";
import { Row } from "@/components/Row";
import { useLargeText } from "@/components/useLargeText";
import { callAudio } from "@/platform/callAudio";
import { useCall } from "@/store/call";
import { VAULT_DARK as t } from "@/theme";
import { CallButton } from "../CallButton";
import { useSpeaker } from "../useSpeaker";
import { useFlipCamera } from "./CallVideo";
import { VerifyDialog } from "./VerifyDialog";

/** The row at the foot of a call, and what its last button opens. */
export function CallControls({ fingerprint }: { fingerprint: string | null }) {
  const { t: translate } = useTranslation();
  const isVideo = useCall((s) => s.media === "video");
  const isMuted = useCall((s) => s.muted);
  const isCameraOff = useCall((s) => s.cameraOff);
  // Null if the call has no own video stream or the platform cannot switch cameras; the button is
  // then left out.
  const flipCamera = useFlipCamera();
  // The flip button joins this row only where letters are large.
  const isLarge = useLargeText();
  const speaker = useSpeaker();
  // One value for both layers, so the sheet and the dialog are not asked for together: choosing
  // the fingerprint sets "verify", which hides the sheet and shows the dialog in one step. Two
  // separate flags could leave both open.
  const [opened, setOpened] = useState<"more" | "verify" | null>(null);
  // Serves the sheet and the dialog alike, and closing the dialog leads back to the call, not to
  // the sheet.
  const close = () => setOpened(null);
  // The sheet's entry previews the first 19 characters of the fingerprint, which are four groups
  // of four and the three spaces between them, such as "9427 285D 4D25 DCEC". The dialog gets the
  // whole text. Without a fingerprint the entry says that it is pending, and can still be pressed.
  return (
    <View style={styles.row}>
      <CallButton
        t={t}
        icon={isMuted ? "MicOff" : "Mic"}
        label={translate(isMuted ? "call.unmute" : "call.mute")}
        description={translate(isMuted ? "call.muteA11y" : "call.muteA11yOff")}
        isSelected={isMuted}
        color={isMuted ? t.warn : undefined}
        onPress={toggleMute}
      />
      {isVideo ? (
        <CallButton
          t={t}
          icon={isCameraOff ? "VideoOff" : "Video"}
          label={translate(isCameraOff ? "call.cameraOn" : "call.cameraOff")}
          description={translate(isCameraOff ? "call.cameraA11yOff" : "call.cameraA11yOn")}
          isSelected={isCameraOff}
          color={isCameraOff ? t.warn : undefined}
          onPress={toggleCamera}
        />
      ) : null}
      {flipCamera && isLarge ? (
        <CallButton
          t={t}
          icon="SwitchCamera"
          label={translate("call.flipCamera")}
          onPress={flipCamera}
        />
      ) : null}
      {callAudio.hasEarpiece ? (
        <CallButton
          t={t}
          icon="Speaker"
          label={translate(speaker.isOn ? "call.speakerOn" : "call.speakerOff")}
          description={translate(speaker.isOn ? "call.speakerA11yOn" : "call.speakerA11yOff")}
          isSelected={speaker.isOn}
          color={speaker.isOn ? t.accent : undefined}
          onPress={speaker.toggle}
        />
      ) : null}
      <CallButton
        t={t}
        icon="More"
        label={translate("call.more")}
        onPress={() => setOpened("more")}
      />
      <CallButton
        t={t}
        icon="Phone"
        isHangup
        size={64}
        color={t.danger}
        label={translate("call.end")}
        onPress={() => endCall("hangup")}
      />
      <BottomSheet t={t} visible={opened === "more"} title={translate("call.more")} onClose={close}>
        <Row
          t={t}
          noBorder
          icon={<Icon name="Shield" color={t.accent} />}
          label={translate("call.verifyFingerprint")}
          sub={fingerprint?.slice(0, 19) ?? translate("call.fingerprintPending")}
          onPress={() => setOpened("verify")}
        />
      </BottomSheet>
      <VerifyDialog visible={opened === "verify"} fingerprint={fingerprint} onClose={close} />
    </View>
  );
}

const styles = StyleSheet.create({
  /** Five words stand beside each other on a small phone, and three where letters are large. */
  row: { flexDirection: "row", flexWrap: "wrap", justifyContent: "center", gap: 2 },
});
