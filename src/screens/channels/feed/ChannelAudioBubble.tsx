/*
 * Draws a voice note inside a channel post: a button that starts or stops it, a microphone icon
 * and a time. Playback is left to useAudio, which gets the blob reference; nothing is kept in
 * state here, so button, spinner and time all follow from isPlaying and posMs.
 */
import { useTranslation } from "react-i18next";
import { ActivityIndicator, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Icon } from "@/components/Icon";
import { MessageButton } from "@/components/MessageButton";
import { useAudio } from "@/screens/chats/bubble/useAudio";
import type { ThemePalette } from "@/theme";
import { formatMs } from "@/utils/formatMs";

interface ChannelAudioBubbleProps {
  t: ThemePalette;
  /** A blob reference. */
  uri: string;
  durationMs?: number;
}

/** Its author says how long it is: more wouldn't fit into the bubble. */
const MAX_SHOWN_S = 100 * 60 - 1;

/** "01:05" */
export function fmt(seconds: number): string {
  // Clamps before converting: -5 becomes 0 and 7200 becomes 5999, so formatMs gets 0 to 5,999,000
  // for such lengths.
  return formatMs(Math.min(Math.max(0, seconds), MAX_SHOWN_S) * 1000);
}

export function ChannelAudioBubble({ t, uri, durationMs = 0 }: ChannelAudioBubbleProps) {
  const { t: translate } = useTranslation();
  const { isPlaying, posMs, play, stop } = useAudio(uri);
  // Until the position has left 0 the note counts as loading. The spinner then replaces the icon,
  // but a tap already stops it.
  const isLoading = isPlaying && posMs === 0;
  // Elapsed time while it plays, otherwise the stated length in whole seconds: 1499 ms gives 1,
  // 1500 ms gives 2, and a missing length gives 0.
  const seconds = isPlaying ? posMs / 1000 : Math.round(durationMs / 1000);
  return (
    <View
      aria-label={translate("channels.voiceNoteA11y")}
      style={[styles.note, { backgroundColor: t.surface2, borderRadius: t.radius }]}
    >
      <MessageButton
        aria-label={translate(isPlaying ? "channels.pause" : "channels.play")}
        onPress={() => (isPlaying ? stop() : void play())}
        style={[styles.button, { backgroundColor: t.accent }]}
      >
        {isLoading ? (
          <ActivityIndicator color={t.accentInk} />
        ) : (
          <Icon name={isPlaying ? "Pause" : "Play"} size={18} color={t.accentInk} />
        )}
      </MessageButton>
      <Icon name="Mic" size={16} color={t.textDim} />
      <View style={styles.gap} />
      <AppText t={t} kind="mono" color={t.textDim}>
        {fmt(seconds)}
      </AppText>
    </View>
  );
}

const styles = StyleSheet.create({
  note: { flexDirection: "row", alignItems: "center", gap: 10, width: 220, padding: 8 },
  button: {
    width: 44,
    height: 44,
    borderRadius: 22,
    alignItems: "center",
    justifyContent: "center",
  },
  gap: { flex: 1 },
});
