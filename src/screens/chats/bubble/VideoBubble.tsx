/*
 * Draws a video message: the film or a placeholder, a caption if there is a body, and a footer
 * that opens full screen. Being in sight drives it: the first sight starts useMedia, which yields
 * a path, and the player is mounted while there is a path and the bubble is in sight. Out of
 * sight, a black box of the same size takes its place, so the list doesn't shift.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { ActivityIndicator, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Icon } from "@/components/Icon";
import { useIsInSight } from "@/components/inSight";
import { MessageButton } from "@/components/MessageButton";
import { TOUCH_SIZE } from "@/components/metrics";
import { type MediaState, useMedia } from "@/components/useMedia";
import { VideoPlayer } from "@/components/VideoPlayer";
import { FONTS, type ThemePalette } from "@/theme";
import { BubbleText } from "./BubbleText";
import { type BubbleContext, Frame, inkOf } from "./Frame";
import type { OnImagePress } from "./pictures";

/**
 * Spoken through Frame's label, in place of the notice that is drawn.
 */
const LABELS: Record<MediaState, string> = {
  loading: "player.videoLoading",
  expired: "player.videoExpired",
  failed: "player.videoFailed",
  ready: "player.videoReady",
};

/**
 * Drawn by Placeholder, which appears only without a path. The type demands an entry for ready as
 * well; without a path it reads as still downloading.
 */
const NOTICES: Record<MediaState, string> = {
  loading: "player.downloading",
  expired: "player.expired",
  failed: "player.failed",
  ready: "player.downloading",
};

/** The player tells of touches as if it lay in the screen's corner, and a finger that rests seems to leave. */
const ANYWHERE = 10_000;

interface VideoBubbleProps {
  context: BubbleContext;
  onImagePress: OnImagePress;
}

/** The film is opened once somebody looks at it, and has a player only as long. */
export function VideoBubble({ context, onImagePress }: VideoBubbleProps) {
  const { t, m } = context;
  const { id, mediaUri } = m;
  // Goes back to false when the message is scrolled away, which unmounts the player.
  const isInSight = useIsInSight(id);
  // Never goes back to false while the bubble is mounted. If useMedia followed isInSight instead,
  // its uri would turn to null at each scroll.
  const [wasSeen, setWasSeen] = useState(false);
  // Sets state during rendering, which React allows for a component's own state: it renders again
  // at once. The test of wasSeen is what prevents an endless loop.
  if (isInSight && !wasSeen) setWasSeen(true);
  // A null uri means that nothing is asked for yet. retry is handed to Frame in the failed state
  // alone; in the others a tap on the bubble has no action of its own.
  const { path, state, retry } = useMedia(wasSeen ? mediaUri : null, "mp4");
  const { t: translate } = useTranslation();
  const ink = inkOf(context);
  return (
    <Frame
      context={context}
      label={translate(LABELS[state])}
      onPress={state === "failed" ? retry : undefined}
      pressRetentionOffset={ANYWHERE}
      hasReactions={false}
      style={styles.video}
    >
      {path && isInSight ? (
        <VideoPlayer path={path} style={[styles.area, styles.film]} />
      ) : path ? (
        <View style={[styles.area, styles.film]} />
      ) : (
        <Placeholder t={t} state={state} />
      )}
      {m.body ? <BubbleText context={context} body={m.body} style={styles.caption} /> : null}
      <MessageButton
        aria-label={translate("player.fullScreen")}
        disabled={!path}
        onPress={() => mediaUri && onImagePress(id, [mediaUri], 0)}
        style={styles.footer}
      >
        <Icon name="Video" size={12} color={ink} />
        <AppText t={t} kind="mono" color={ink} style={[styles.small, styles.kind]}>
          {`${translate("attachSheet.video")} · E2EE`}
        </AppText>
        {path ? <Icon name="Maximize" size={18} color={ink} /> : null}
      </MessageButton>
    </Frame>
  );
}

/**
 * Takes the same area as the film, so the bubble keeps its height when the path arrives. The
 * spinner is for loading; the other states get a still icon.
 */
function Placeholder({ t, state }: { t: ThemePalette; state: MediaState }) {
  const { t: translate } = useTranslation();
  return (
    <View style={[styles.area, { backgroundColor: t.surface3 }]}>
      {state === "loading" ? (
        <ActivityIndicator color={t.accent} />
      ) : (
        <Icon name="Video" size={36} color={t.textDim} />
      )}
      <AppText t={t} kind="label">
        {translate(NOTICES[state])}
      </AppText>
    </View>
  );
}

const styles = StyleSheet.create({
  video: { width: 220 },
  area: { width: 220, height: 160, alignItems: "center", justifyContent: "center", gap: 10 },
  film: { backgroundColor: "#000000" },
  caption: {
    fontFamily: FONTS.regular,
    fontSize: 14,
    lineHeight: 18,
    paddingHorizontal: 12,
    paddingTop: 8,
  },
  footer: {
    flexDirection: "row",
    alignItems: "center",
    gap: 6,
    minHeight: TOUCH_SIZE,
    paddingHorizontal: 12,
  },
  kind: { flex: 1 },
  small: { fontSize: 10, lineHeight: 14 },
});
