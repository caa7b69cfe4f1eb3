/*
 * Shows the pictures of a video call: one that fills the screen, the user's own in a small frame,
 * and a button to change the camera. `CallVideo` picks between the remote stream, the own stream
 * and the caller's avatar. `useOwnPicture` decides for both views whether the own stream may be
 * shown, so they agree when the camera is off or the call has ended. `useFlipCamera` also serves
 * the row of call buttons.
 */
import { useId } from "react";
import { useTranslation } from "react-i18next";
import { Pressable, StyleSheet, View } from "react-native";
import Svg, { LinearGradient, Rect, Stop } from "react-native-svg";
import { AppText } from "@/components/AppText";
import { Icon } from "@/components/Icon";
import { webrtc } from "@/platform/webrtc";
import { StreamView } from "@/platform/webrtc/StreamView";
import { WEBRTC_AVAILABLE } from "@/runtime/capabilities";
import { useCall } from "@/store/call";
import { VAULT_DARK as t } from "@/theme";
import { Backdrop } from "../Backdrop";
import { CallerAvatar } from "../CallerAvatar";
import type { Caller } from "../caller";

/** The other one fills the screen, and the user until they are there. */
export function CallVideo({ caller }: { caller: Caller }) {
  const status = useCall((s) => s.status);
  const isRemoteOff = useCall((s) => s.remoteCameraOff);
  // Without WebRTC both streams count as null, which leads to the avatar.
  const remote = useCall((s) => (WEBRTC_AVAILABLE ? s.remoteStream : null));
  const local = useOwnPicture();
  // In a call with a remote stream the choice is that stream, or false if the other camera is off;
  // the own picture does not step in then. Before "in-call", or with no remote stream yet, it is
  // the own picture, which may be null. False and null both end in `NoPicture`.
  const shown = status === "in-call" && remote ? !isRemoteOff && remote : local;
  if (!shown) return <NoPicture caller={caller} />;
  // Only the own picture is mirrored, as people know themselves from a mirror. The other one's
  // must stay as it is, or writing held up to the camera would read backwards.
  return (
    <View style={styles.full}>
      <StreamView stream={shown} isMirrored={shown === local} style={styles.full} />
      <Shade />
    </View>
  );
}

/**
 * Takes the contact's colour for the upper end of the backdrop, and a plain surface colour if
 * there is no contact.
 */
function NoPicture({ caller }: { caller: Caller }) {
  return (
    <>
      <Backdrop top={caller.contact?.color ?? t.surface2} bottom={t.accent} />
      <View style={styles.noPicture}>
        <CallerAvatar caller={caller} size={160} />
      </View>
    </>
  );
}

/** Lets what stands at the upper and lower edge be read over any picture. */
function Shade() {
  // In a browser, SVG ids are shared by the whole page, so each instance needs its own for
  // `url(#…)` to find its own gradient.
  const id = useId();
  // Darkness falls from 0.7 at the top to 0.1 a quarter of the way down, stays there until 60% and
  // rises to 0.75 at the foot. At 12.5% it is 0.4. The middle, where a face tends to be, stays
  // almost clear.
  return (
    <Svg aria-hidden width="100%" height="100%" style={[styles.full]}>
      <LinearGradient id={id} x1="0" y1="0" x2="0" y2="1">
        <Stop offset="0%" stopColor="#000000" stopOpacity={0.7} />
        <Stop offset="25%" stopColor="#000000" stopOpacity={0.1} />
        <Stop offset="60%" stopColor="#000000" stopOpacity={0.1} />
        <Stop offset="100%" stopColor="#000000" stopOpacity={0.75} />
      </LinearGradient>
      <Rect width="100%" height="100%" fill={`url(#${id})`} />
    </Svg>
  );
}

export function SelfView() {
  const { t: translate } = useTranslation();
  // Null turns the frame into a note that the picture is off; the frame and its caption stay.
  const local = useOwnPicture();
  return (
    <View style={styles.self}>
      {local ? (
        <StreamView stream={local} isMirrored isInFront style={styles.full} />
      ) : (
        <AppText t={t} kind="mono" color={t.textDim} maxFontSizeMultiplier={1.4}>
          {translate("call.pictureOff")}
        </AppText>
      )}
      <AppText t={t} kind="label" color="#ffffff" style={styles.caption}>
        {translate("call.you")}
      </AppText>
    </View>
  );
}

/** Null where there is nothing to flip. */
export function useFlipCamera(): (() => void) | null {
  const local = useCall((s) => (s.media === "video" ? s.localStream : null));
  // The method is called without its object here, so an implementation must not rely on `this`.
  const { switchCamera } = webrtc;
  if (!local || !switchCamera) return null;
  return () => {
    try {
      switchCamera(local);
    } catch {} // the phone has no other one
  };
}

/** Where letters are large it stands among the other buttons, for here is no room. */
export function FlipCamera() {
  const { t: translate } = useTranslation();
  const flip = useFlipCamera();
  return flip ? (
    <Pressable
      role="button"
      aria-label={translate("call.flipCamera")}
      onPress={flip}
      style={({ pressed }) => [styles.flip, pressed && styles.pressed]}
    >
      <Icon name="SwitchCamera" color="#ffffff" />
    </Pressable>
  ) : null;
}

/** A call that has ended leaves a black one. */
const useOwnPicture = () =>
  useCall(({ cameraOff, status, localStream }) =>
    WEBRTC_AVAILABLE && !cameraOff && status !== "ended" ? localStream : null,
  );

/**
 * `full` takes its children out of the layout, so they lie over each other in the order they are
 * written: the shade must come after the stream. `overflow` in `self` cuts the video to the
 * rounded corners.
 */
const styles = StyleSheet.create({
  full: { position: "absolute", inset: 0 },
  noPicture: { position: "absolute", inset: 0, alignItems: "center", justifyContent: "center" },
  self: {
    position: "absolute",
    top: 16,
    right: 16,
    width: 90,
    height: 130,
    alignItems: "center",
    justifyContent: "center",
    borderRadius: 14,
    borderWidth: 1,
    borderColor: "rgba(255,255,255,0.25)",
    backgroundColor: t.surface2,
    overflow: "hidden",
  },
  caption: { position: "absolute", bottom: 6, fontSize: 10 },
  flip: {
    width: 48,
    height: 48,
    borderRadius: 24,
    alignItems: "center",
    justifyContent: "center",
    backgroundColor: "rgba(0,0,0,0.45)",
  },
  pressed: { opacity: 0.7 },
});
