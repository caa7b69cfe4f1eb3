/*
 * Records a voice item on a page of its own, lets the user hear it and passes the file to
 * `onSend`. The recorder hook owns the phase, the length and the file, and the playback hook owns
 * the position. This page derives the shown time, the lit bars and the hint from both, while
 * `VoiceControls` gets the same two objects and drives them.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Page } from "@/components/Page";
import type { RecordedFile } from "@/platform/recorder/types";
import type { ThemePalette } from "@/theme";
import { formatMs } from "@/utils/formatMs";
import { usePlayback } from "../voice/usePlayback";
import { useVoiceRecorder } from "../voice/useVoiceRecorder";
import { VoiceControls } from "../voice/VoiceControls";

const BARS = 32;
const BAR_HEIGHT = 56;
const LEAST_BAR_HEIGHT = 4;
/** While it records, a light runs across the bars again and again. */
const SWEEP_MS = 3_000;

interface VoiceItemProps {
  t: ThemePalette;
  isSending: boolean;
  onBack: () => void;
  /** The file goes with this page. */
  onSend: (recorded: RecordedFile) => void;
}

/** Records what can be heard once. */
export function VoiceItem({ t, isSending, onBack, onSend }: VoiceItemProps) {
  const { t: translate } = useTranslation();
  const voice = useVoiceRecorder();
  const playback = usePlayback();
  const { phase, durationMs, file } = voice;
  const isRecording = phase === "recording";
  const shownMs = playback.isPlaying ? playback.positionMs : durationMs;
  // The share of bars to light, from 0 to 1. While recording, 4500 ms gives 1500 / 3000 = 0.5.
  // Later it is the played part, and the whole row when nothing plays, as `shownMs` is then the
  // full length. The test for zero avoids 0 / 0 before the first recording.
  const lit = isRecording
    ? (durationMs % SWEEP_MS) / SWEEP_MS
    : durationMs > 0
      ? shownMs / durationMs
      : 0;
  // The phase stays "recorded" during playback, so playback is asked first. `wasTaken` is set
  // while the phase is still "recording" and counts only once that has changed.
  const hint = playback.isPlaying
    ? "playing"
    : phase === "recorded" && voice.wasTaken
      ? "taken"
      : phase;
  return (
    <Page t={t} title={translate("viewOnce.audioTitle")} onBack={onBack}>
      <AppText t={t} kind="label" color={t.accent} style={styles.centred}>
        {translate("viewOnce.audioBadge")}
      </AppText>
      <View style={styles.middle}>
        <Bars t={t} lit={lit} colour={isRecording ? t.danger : t.accent} />
        <AppText t={t} kind="mono" style={styles.time}>
          {formatMs(shownMs)}
        </AppText>
      </View>
      <VoiceControls
        t={t}
        voice={voice}
        playback={playback}
        isSending={isSending}
        onSend={() => file && onSend(file)}
      />
      <AppText t={t} kind="secondary" style={styles.centred}>
        {translate(HINTS[hint])}
      </AppText>
    </Page>
  );
}

const HINTS = {
  idle: "voiceRecorder.tap",
  starting: "voiceRecorder.tap",
  recording: "viewOnce.audioRecordingHint",
  recorded: "viewOnce.audioReadyHint",
  playing: "voiceRecorder.playing",
  taken: "voiceRecorder.taken",
} as const;

function Bars({ t, lit, colour }: { t: ThemePalette; lit: number; colour: string }) {
  // Drawn once per mount, since new heights at each render would make the bars jump. They don't
  // show loudness: each is random, from 8.4 to just under 56.
  const [heights] = useState(() =>
    Array.from({ length: BARS }, () =>
      Math.max(LEAST_BAR_HEIGHT, (0.15 + 0.85 * Math.random()) * BAR_HEIGHT),
    ),
  );
  return (
    <View style={styles.bars}>
      {heights.map((height, i) => (
        <View
          // biome-ignore lint/suspicious/noArrayIndexKey: they never change
          key={i}
          style={[
            styles.bar,
            { height, backgroundColor: (i + 1) / BARS <= lit ? colour : t.surface3 },
          ]}
        />
      ))}
    </View>
  );
}

/**
 * The row is 32 × 5 + 31 × 4 = 284 wide, which matters on narrow screens when bars are added.
 */
const styles = StyleSheet.create({
  centred: { textAlign: "center" },
  middle: { flex: 1, alignItems: "center", justifyContent: "center", gap: 24 },
  bars: { flexDirection: "row", alignItems: "center", gap: 4, height: BAR_HEIGHT },
  bar: { width: 5, borderRadius: 3 },
  time: { fontSize: 32, lineHeight: 40 },
});
