/*
 * Shows an opened view-once picture or video on a full black screen, with its caption and a line
 * that tells its state. A picture runs against a countdown that calls `onClose` at its end; a
 * video loops without one until the user closes it. One pause flag, fed by the finger and by
 * whether the screen is shown, stops the countdown or the video and changes the state line.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { Pressable, StyleSheet, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { AppText } from "@/components/AppText";
import { Icon } from "@/components/Icon";
import { Picture } from "@/components/Picture";
import { useIsShown } from "@/components/shown";
import { LoopingVideo } from "@/components/VideoPlayer";
import type { ThemePalette } from "@/theme";
import { useCountdown } from "./useCountdown";

/**
 * Longer captions are cut off, which keeps the box from growing over the whole medium.
 */
const CAPTION_LINES = 12;

interface OpenedViewProps {
  t: ThemePalette;
  /** Null when there is nothing to see any more. */
  uri: string | null;
  /**
   * Decides more than the player: a video also has no countdown, no bar and texts of its own.
   */
  isVideo: boolean;
  /**
   * When empty, the box over the medium is left out.
   */
  caption: string;
  /** The time is over, or the user has seen enough. */
  onClose: () => void;
}

/** On black in both palettes. A finger on it stops the time, and so does what covers it. */
export function OpenedView({ t, uri, isVideo, caption, onClose }: OpenedViewProps) {
  const { t: translate } = useTranslation();
  const { bottom } = useSafeAreaInsets();
  const isShown = useIsShown();
  const [isHeld, setHeld] = useState(false);
  // Either reason is enough. Lifting the finger while something covers the screen doesn't start
  // the time again.
  const isPaused = isHeld || !isShown;
  // The first argument tells whether time may run. It is false for a video throughout, so there
  // only the close button leads to `onClose`. `left` is a fraction that sets the width of the bar:
  // 0.25 gives 25%.
  const { left, seconds } = useCountdown(!isVideo && !isPaused, onClose);
  // The text while nothing is paused. For a picture it holds the seconds that are left.
  const running = isVideo
    ? translate("viewOnce.loopRunning")
    : translate("viewOnce.deleteTimer", { seconds });
  const hold = translate(isVideo ? "viewOnce.loopHold" : "viewOnce.hold");
  // The order in the middle matters. The pressable lies over the medium and takes its touches, so
  // holding works the same for pictures and videos. The caption is drawn above it but lets touches
  // through, so a finger on the text holds as well. The close button lies outside this area.
  return (
    <View style={[styles.all, { paddingBottom: bottom + 12 }]}>
      <View style={styles.top}>
        <Pressable role="button" onPress={onClose} style={styles.close}>
          <Icon name="X" size={18} color="#ffffff" />
          <AppText t={t} kind="label" color="#ffffff">
            {translate("viewOnce.closeCaps")}
          </AppText>
        </Pressable>
        <View style={styles.state}>
          <Icon name="Timer" size={16} color="#ffffff" />
          <AppText t={t} kind="label" color="#ffffff" style={styles.shrink}>
            {isPaused ? translate("viewOnce.paused") : running}
          </AppText>
        </View>
      </View>
      <View style={styles.middle}>
        {uri ? (
          isVideo ? (
            <LoopingVideo path={uri} isPaused={isPaused} style={styles.video} />
          ) : (
            <Picture uri={uri} isSharp resizeMode="contain" style={StyleSheet.absoluteFill} />
          )
        ) : (
          <AppText t={t} kind="label" color="#ffffff" style={styles.centred}>
            {`[ ${translate("viewOnce.title").toUpperCase()} ]\n${translate("viewOnce.noCaptureNoSaving")}`}
          </AppText>
        )}
        <Pressable
          testID="view-once-medium"
          onPressIn={() => setHeld(true)}
          onPressOut={() => setHeld(false)}
          style={StyleSheet.absoluteFill}
        />
        {caption ? (
          <View style={styles.caption}>
            <AppText t={t} color="#ffffff" numberOfLines={CAPTION_LINES}>
              {caption}
            </AppText>
          </View>
        ) : null}
      </View>
      {isVideo ? null : (
        <View style={styles.bar}>
          <View style={[styles.left, { width: `${100 * left}%`, backgroundColor: t.accent }]} />
        </View>
      )}
      <AppText t={t} kind="label" color="rgba(255,255,255,0.7)" style={styles.centred}>
        {`${translate("viewOnce.cannotForwardNotSaved")} · ${hold}`}
      </AppText>
    </View>
  );
}

/**
 * `userSelect: "none"` keeps a long hold from selecting text, and `overflow: "hidden"` clips the
 * filled bar to the round corners of its track.
 */
const styles = StyleSheet.create({
  all: { flex: 1, gap: 10, backgroundColor: "#000000" },
  top: {
    flexDirection: "row",
    alignItems: "center",
    justifyContent: "space-between",
    gap: 12,
    paddingHorizontal: 16,
  },
  close: { flexDirection: "row", alignItems: "center", gap: 8, minHeight: 48 },
  state: { flexDirection: "row", alignItems: "center", gap: 6, flexShrink: 1 },
  shrink: { flexShrink: 1 },
  middle: { flex: 1, justifyContent: "center", userSelect: "none" },
  video: { width: "100%", height: "100%" },
  caption: {
    position: "absolute",
    left: 16,
    right: 16,
    bottom: 8,
    padding: 12,
    borderRadius: 12,
    backgroundColor: "rgba(0,0,0,0.65)",
    pointerEvents: "none",
  },
  bar: {
    height: 4,
    marginHorizontal: 16,
    borderRadius: 2,
    overflow: "hidden",
    backgroundColor: "rgba(255,255,255,0.2)",
  },
  left: { height: 4 },
  centred: { textAlign: "center", paddingHorizontal: 16 },
});
