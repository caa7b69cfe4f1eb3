import { useEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { ActivityIndicator, Pressable, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Icon } from "@/components/Icon";
import type { IconName } from "@/components/icons";
import { Page } from "@/components/Page";
import { themedAlert } from "@/components/themedAlert";
import { audioPlayer } from "@/platform/audioPlayer";
import type { PlayingAudio } from "@/platform/audioPlayer/types";
import type { ThemePalette } from "@/theme";
import { messageOf } from "@/utils/messageOf";
import { useVoiceRecorder } from "../voice/useVoiceRecorder";

const BARS = 32;
const BAR_HEIGHT = 56;
const LEAST_BAR_HEIGHT = 4;
/** While it records, a light runs across the bars again and again. */
const SWEEP_MS = 3_000;

export interface Recording {
  uri: string;
  durationMs: number;
}

export function formatMs(ms: number): string {
  const seconds = Math.floor(ms / 1000);
  return [Math.floor(seconds / 60), seconds % 60].map((n) => String(n).padStart(2, "0")).join(":");
}

interface VoiceItemProps {
  t: ThemePalette;
  isSending: boolean;
  onBack: () => void;
  onSend: (recording: Recording) => void;
}

/** Records what can be heard once. */
export function VoiceItem({ t, isSending, onBack, onSend }: VoiceItemProps) {
  const { t: translate } = useTranslation();
  const recorder = useVoiceRecorder();
  const [recording, setRecording] = useState<Recording | null>(null);
  const player = usePlayback(recording);
  const isRecording = recorder.phase === "recording";
  useRecorderErrors(recorder.error);

  const toggle = async () => {
    if (isRecording) setRecording(await recorder.stop());
    else if (recorder.phase !== "starting") await recorder.start();
  };
  const discard = () => {
    player.stop();
    setRecording(null);
    void recorder.discard();
  };
  const time = isRecording
    ? recorder.durationMs
    : player.isPlaying
      ? player.positionMs
      : (recording?.durationMs ?? 0);
  const played = player.isPlaying ? player.positionMs / (recording?.durationMs || 1) : 1;
  const lit = isRecording ? (recorder.durationMs % SWEEP_MS) / SWEEP_MS : recording ? played : 0;
  const hint = isRecording
    ? "viewOnce.audioRecordingHint"
    : player.isPlaying
      ? "voiceRecorder.playing"
      : recording
        ? "viewOnce.audioReadyHint"
        : "voiceRecorder.tap";
  return (
    <Page
      t={t}
      title={translate("viewOnce.audioTitle")}
      onBack={() => {
        discard();
        onBack();
      }}
    >
      <AppText t={t} kind="label" color={t.accent} style={styles.centred}>
        {translate("viewOnce.audioBadge")}
      </AppText>
      <View style={styles.middle}>
        <Bars t={t} lit={lit} colour={isRecording ? t.danger : t.accent} />
        <AppText t={t} kind="mono" style={styles.time}>
          {formatMs(time)}
        </AppText>
      </View>
      <View style={styles.controls}>
        {recording ? (
          <>
            <Control
              t={t}
              icon="Trash"
              label={translate("common.delete")}
              colour={t.surface3}
              onPress={discard}
            />
            <Control
              t={t}
              icon={player.isPlaying ? "Pause" : "Play"}
              label={player.isPlaying ? "Stop" : "Play"}
              colour={t.surface3}
              onPress={player.isPlaying ? player.stop : () => void player.play()}
            />
            <Control
              t={t}
              icon="Send"
              label={translate("voiceRecorder.send")}
              colour={t.accent}
              ink={t.accentInk}
              isBusy={isSending}
              onPress={() => {
                player.stop();
                onSend(recording);
              }}
            />
          </>
        ) : (
          <Control
            t={t}
            icon={isRecording ? "Pause" : "Mic"}
            label={translate(isRecording ? "voiceRecorder.stop" : "voiceRecorder.record")}
            colour={isRecording ? t.danger : t.accent}
            ink={isRecording ? "#ffffff" : t.accentInk}
            onPress={() => void toggle()}
          />
        )}
      </View>
      <AppText t={t} kind="secondary" style={styles.centred}>
        {translate(hint)}
      </AppText>
    </Page>
  );
}

function useRecorderErrors(error: "denied" | "failed" | null): void {
  const { t: translate } = useTranslation();
  useEffect(() => {
    if (error === "failed") themedAlert(translate("common.error"));
    if (error !== "denied") return;
    const text = translate("voiceRecorder.permissionMessage");
    themedAlert(translate("voiceRecorder.permissionTitle"), text);
  }, [error, translate]);
}

function usePlayback(recording: Recording | null) {
  const { t: translate } = useTranslation();
  const [isPlaying, setPlaying] = useState(false);
  const [positionMs, setPositionMs] = useState(0);
  const playing = useRef<PlayingAudio | null>(null);
  /** The latest start: one that a stop has overtaken must not sound. */
  const start = useRef<symbol | null>(null);
  const stop = () => {
    start.current = null;
    playing.current?.release();
    playing.current = null;
    setPlaying(false);
    setPositionMs(0);
  };
  useEffect(
    () => () => {
      start.current = null;
      playing.current?.release();
    },
    [],
  );
  const play = async () => {
    if (!recording || start.current) return;
    const own = Symbol();
    start.current = own;
    setPlaying(true);
    try {
      const options = { rate: 1, onPosition: setPositionMs, onEnd: stop };
      const audio = await audioPlayer.play(recording.uri, options);
      if (start.current === own) playing.current = audio;
      else audio.release();
    } catch (error) {
      if (start.current !== own) return;
      stop();
      themedAlert(translate("common.error"), messageOf(error));
    }
  };
  return { isPlaying, positionMs, play, stop };
}

function Bars({ t, lit, colour }: { t: ThemePalette; lit: number; colour: string }) {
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

interface ControlProps {
  t: ThemePalette;
  icon: IconName;
  label: string;
  colour: string;
  ink?: string;
  isBusy?: boolean;
  onPress: () => void;
}

function Control({ t, icon, label, colour, ink = t.text, isBusy = false, onPress }: ControlProps) {
  return (
    <Pressable
      role="button"
      aria-label={label}
      aria-busy={isBusy}
      disabled={isBusy}
      onPress={onPress}
      style={({ pressed }) => [
        styles.control,
        { backgroundColor: colour },
        (pressed || isBusy) && styles.dimmed,
      ]}
    >
      {isBusy ? <ActivityIndicator color={ink} /> : <Icon name={icon} size={26} color={ink} />}
    </Pressable>
  );
}

const styles = StyleSheet.create({
  centred: { textAlign: "center" },
  middle: { flex: 1, alignItems: "center", justifyContent: "center", gap: 24 },
  bars: { flexDirection: "row", alignItems: "center", gap: 4, height: BAR_HEIGHT },
  bar: { width: 5, borderRadius: 3 },
  time: { fontSize: 32, lineHeight: 40 },
  controls: { flexDirection: "row", justifyContent: "center", gap: 24 },
  control: {
    width: 68,
    height: 68,
    borderRadius: 34,
    alignItems: "center",
    justifyContent: "center",
  },
  dimmed: { opacity: 0.6 },
});
