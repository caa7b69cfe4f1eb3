import { useEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { Pressable, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { BackButton } from "@/components/BackButton";
import { Icon } from "@/components/Icon";
import type { IconName } from "@/components/icons";
import { TopBar } from "@/components/TopBar";
import { themedAlert } from "@/components/themedAlert";
import { appState } from "@/platform/appState";
import type { RecordedFile } from "@/platform/recorder/types";
import { useCall } from "@/store/call";
import { useTheme } from "@/theme";
import { formatMs } from "@/utils/formatMs";
import { messageOf } from "@/utils/messageOf";
import { LevelMeter } from "./voice/LevelMeter";
import { usePlayback } from "./voice/usePlayback";
import { useVoiceRecorder } from "./voice/useVoiceRecorder";

interface VoiceRecorderScreenProps {
  onBack: () => void;
  /** Whoever takes the file closes this page. It can be sent again otherwise. */
  onSend: (uri: string, durationMs: number) => void;
}

const DOUBLE_TAP_MS = 1_000;

/** Records a voice note, lets the user hear it, and hands it over. */
export function VoiceRecorderScreen({ onBack, onSend }: VoiceRecorderScreenProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const voice = useVoiceRecorder();
  const playback = usePlayback();
  const [file, setFile] = useState<RecordedFile | null>(null);
  const sentAt = useRef<number | null>(null);
  const { phase, durationMs, error, reason, stop, discard } = voice;

  useEffect(() => {
    if (error === "denied") {
      themedAlert(
        translate("voiceRecorder.permissionTitle"),
        translate("voiceRecorder.permissionMessage"),
      );
    } else if (error) themedAlert(translate("common.error"), reason);
  }, [error, reason, translate]);
  useEffect(
    () => () => {
      if (sentAt.current === null) void discard();
    },
    [discard],
  );
  useEffect(() => {
    if (phase !== "recording") return;
    const end = () => void stop().then(setFile);
    const endings = [
      // Android records nothing but silence from then on.
      appState.onChange((status) => status === "background" && end()),
      // Nor is what somebody says in a call a part of it.
      useCall.subscribe(({ status }, before) => {
        if (status === "incoming-ringing" && before.status !== status) end();
      }),
    ];
    return () => {
      for (const stopListening of endings) stopListening();
    };
  }, [phase, stop]);

  const leave = () => {
    sentAt.current = null;
    onBack();
  };
  const play = () => {
    if (!file) return;
    playback.play(file.uri).catch((reason) => {
      themedAlert(translate("common.error"), messageOf(reason));
    });
  };
  const startOver = () => {
    playback.stop();
    setFile(null);
    void discard();
  };
  const send = () => {
    const now = performance.now();
    if (!file || now - (sentAt.current ?? Number.NEGATIVE_INFINITY) < DOUBLE_TAP_MS) return;
    sentAt.current = now;
    playback.stop();
    onSend(file.uri, file.durationMs);
  };

  const isRecorded = phase === "recorded";
  const hint = playback.isPlaying ? "playing" : isRecorded ? "send" : phase;
  const shownMs = playback.isPlaying ? playback.positionMs : durationMs;
  return (
    <View style={[styles.page, { backgroundColor: t.bg }]}>
      <TopBar
        t={t}
        title={translate("attachSheet.audio")}
        left={<BackButton t={t} onPress={leave} />}
      />
      <View style={styles.content}>
        <LevelMeter
          t={t}
          levels={phase === "recording" ? voice.levels : undefined}
          durationMs={isRecorded ? durationMs : undefined}
          positionMs={playback.isPlaying ? playback.positionMs : durationMs}
        />
        <AppText
          t={t}
          kind="mono"
          color={phase === "recording" ? t.danger : t.text}
          style={styles.time}
        >
          {formatMs(shownMs)}
        </AppText>
        <View style={styles.controls}>
          {isRecorded ? (
            <>
              <RoundButton
                icon="Trash"
                label={translate("common.delete")}
                color={t.surface2}
                ink={t.danger}
                onPress={startOver}
              />
              <RoundButton
                large
                icon={playback.isPlaying ? "Pause" : "Play"}
                label={playback.isPlaying ? "Stop" : "Play"}
                color={t.surface2}
                ink={t.text}
                onPress={playback.isPlaying ? playback.stop : play}
              />
              <RoundButton
                icon="Send"
                label={translate("voiceRecorder.send")}
                color={t.accent}
                ink={t.accentInk}
                onPress={send}
              />
            </>
          ) : phase === "recording" ? (
            <RoundButton
              large
              label={translate("voiceRecorder.stop")}
              color={t.danger}
              ink="#fff"
              onPress={() => void stop().then(setFile)}
            />
          ) : (
            <RoundButton
              large
              icon="Mic"
              label={translate("voiceRecorder.record")}
              color={t.accent}
              ink={t.accentInk}
              disabled={phase === "starting"}
              onPress={() => void voice.start()}
            />
          )}
        </View>
        <AppText t={t} color={t.textDim}>
          {translate(HINTS[hint])}
        </AppText>
      </View>
    </View>
  );
}

const HINTS = {
  idle: "voiceRecorder.tap",
  starting: "voiceRecorder.tap",
  recording: "voiceRecorder.recording",
  playing: "voiceRecorder.playing",
  send: "voiceRecorder.send",
} as const;

interface RoundButtonProps {
  /** A square without one. */
  icon?: IconName;
  label: string;
  color: string;
  ink: string;
  large?: boolean;
  disabled?: boolean;
  onPress: () => void;
}

function RoundButton({ icon, label, color, ink, large, disabled, onPress }: RoundButtonProps) {
  const size = large ? 84 : 60;
  return (
    <Pressable
      role="button"
      aria-label={label}
      disabled={disabled}
      onPress={onPress}
      style={({ pressed }) => [
        styles.button,
        { width: size, height: size, borderRadius: size / 2, backgroundColor: color },
        (pressed || disabled) && styles.dimmed,
      ]}
    >
      {icon ? (
        <Icon name={icon} size={large ? 34 : 24} color={ink} />
      ) : (
        <View style={[styles.square, { backgroundColor: ink }]} />
      )}
    </Pressable>
  );
}

const styles = StyleSheet.create({
  page: { flex: 1 },
  content: { flex: 1, alignItems: "center", justifyContent: "center", gap: 28, padding: 24 },
  time: { fontSize: 44, lineHeight: 56 },
  controls: { flexDirection: "row", alignItems: "center", gap: 28, minHeight: 84 },
  button: { alignItems: "center", justifyContent: "center" },
  dimmed: { opacity: 0.7 },
  square: { width: 26, height: 26, borderRadius: 5 },
});
