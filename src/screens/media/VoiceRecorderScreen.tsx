/*
 * Lays out the recorder page from two hooks: `useVoiceRecorder` for the recording and its phase,
 * and `usePlayback` for listening to it. The page has no state of its own; meter, time and hint
 * are worked out at each render, and playback goes before the phase. A finished recording travels
 * from the send button through `voice.give` to `onSend`, whose answer goes back to `give` as true
 * or false.
 */
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { BackButton } from "@/components/BackButton";
import { TopBar } from "@/components/TopBar";
import { useTheme } from "@/theme";
import { formatMs } from "@/utils/formatMs";
import { LevelMeter } from "./voice/LevelMeter";
import { usePlayback } from "./voice/usePlayback";
import { useVoiceRecorder } from "./voice/useVoiceRecorder";
import { VoiceControls } from "./voice/VoiceControls";

interface VoiceRecorderScreenProps {
  onBack: () => void;
  /**
   * Whoever takes the file closes this page, and deletes the file in the end. False: it isn't taken,
   * and can be sent again.
   */
  onSend: (uri: string, durationMs: number) => boolean | undefined;
}

/** Records a voice note, lets the user hear it, and hands it over. */
export function VoiceRecorderScreen({ onBack, onSend }: VoiceRecorderScreenProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const voice = useVoiceRecorder();
  const playback = usePlayback();
  const { phase, durationMs } = voice;
  const isRecorded = phase === "recorded";
  // A recording that ended because the microphone was taken away is kept all the same, but the
  // hint tells why it stopped.
  const recordedHint = voice.wasTaken ? "taken" : "send";
  // "recorded" has no text of its own and is replaced by one of two hints. With that phase,
  // nothing playing and `wasTaken` false, the hint is "send".
  const hint = playback.isPlaying ? "playing" : isRecorded ? recordedHint : phase;
  // Both the clock and the meter follow the playback while it runs, and return to the full length
  // afterwards.
  const shownMs = playback.isPlaying ? playback.positionMs : durationMs;
  return (
    <View style={[styles.page, { backgroundColor: t.bg }]}>
      <TopBar
        t={t}
        title={translate("attachSheet.audio")}
        left={<BackButton t={t} onPress={onBack} />}
      />
      <View style={styles.content}>
        <LevelMeter
          t={t}
          levels={phase === "recording" ? voice.levels : undefined}
          durationMs={isRecorded ? durationMs : undefined}
          positionMs={shownMs}
        />
        <AppText
          t={t}
          kind="mono"
          color={phase === "recording" ? t.danger : t.text}
          style={styles.time}
        >
          {formatMs(shownMs)}
        </AppText>
        <VoiceControls
          t={t}
          voice={voice}
          playback={playback}
          onSend={() => voice.give((file) => onSend(file.uri, file.durationMs) !== false)}
        />
        <AppText t={t} color={t.textDim} style={styles.hint}>
          {translate(HINTS[hint])}
        </AppText>
      </View>
    </View>
  );
}

/**
 * Needs an entry for each value `hint` can take, so a new phase needs its text here.
 */
const HINTS = {
  idle: "voiceRecorder.tap",
  starting: "voiceRecorder.tap",
  recording: "voiceRecorder.recording",
  playing: "voiceRecorder.playing",
  send: "voiceRecorder.send",
  taken: "voiceRecorder.taken",
} as const;

const styles = StyleSheet.create({
  page: { flex: 1 },
  content: { flex: 1, alignItems: "center", justifyContent: "center", gap: 28, padding: 24 },
  hint: { textAlign: "center" },
  time: { fontSize: 44, lineHeight: 56 },
});
