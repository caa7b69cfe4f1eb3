import { useTranslation } from "react-i18next";
import { ActivityIndicator, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Icon } from "@/components/Icon";
import { type MediaState, useMedia } from "@/components/useMedia";
import { VideoPlayer } from "@/components/VideoPlayer";
import { FONTS, type ThemePalette } from "@/theme";
import { FormattedText } from "./FormattedText";
import { type BubbleContext, Frame, inkOf } from "./Frame";

const LABELS: Record<MediaState, string> = {
  loading: "player.videoLoading",
  expired: "player.videoExpired",
  failed: "player.videoFailed",
  ready: "player.videoReady",
};

const NOTICES: Record<MediaState, string> = {
  loading: "player.downloading",
  expired: "player.expired",
  failed: "player.failed",
  ready: "player.downloading",
};

export function VideoBubble({ context }: { context: BubbleContext }) {
  const { t, m, me } = context;
  const { path, state, retry } = useMedia(m.mediaUri, "mp4");
  const { t: translate } = useTranslation();
  const ink = inkOf(context);
  return (
    <Frame
      context={context}
      label={translate(LABELS[state])}
      onPress={state === "failed" ? retry : undefined}
      hasReactions={false}
      style={styles.video}
    >
      {path ? (
        <VideoPlayer path={path} style={[styles.area, styles.film]} />
      ) : (
        <Placeholder t={t} state={state} />
      )}
      {m.body ? (
        <FormattedText t={t} body={m.body} onAccent={me} style={[styles.caption, { color: ink }]} />
      ) : null}
      <View style={styles.footer}>
        <Icon name="Video" size={12} color={ink} />
        <AppText t={t} kind="mono" color={ink} style={styles.small}>
          {`${translate("attachSheet.video")} · E2EE`}
        </AppText>
      </View>
    </Frame>
  );
}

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
  footer: { flexDirection: "row", alignItems: "center", gap: 6, padding: 10 },
  small: { fontSize: 10, lineHeight: 14 },
});
