import { useEffect } from "react";
import { useTranslation } from "react-i18next";
import { Pressable, StyleSheet, Text, View } from "react-native";
import { AppText } from "@/components/AppText";
import { BackButton } from "@/components/BackButton";
import { Icon } from "@/components/Icon";
import type { IconName } from "@/components/icons";
import { TopBar } from "@/components/TopBar";
import { themedAlert } from "@/components/themedAlert";
import { FONTS, useTheme } from "@/theme";
import { messageOf } from "@/utils/messageOf";
import { LevelMeter } from "./voice/LevelMeter";
import { usePlayback } from "./voice/usePlayback";
import { useVoiceRecorder } from "./voice/useVoiceRecorder";

interface VoiceRecorderScreenProps {
  onBack: () => void;
  /** The file is the caller's. */
  onSend: (uri: string, durationMs: number) => void;
}

/** "01:05" */
export function formatMs(ms: number): string {
  const seconds = Math.floor(ms / 1000);
  const pad = (value: number) => String(value).padStart(2, "0");
  return `${pad(Math.floor(seconds / 60))}:${pad(seconds % 60)}`;
}

/** Records a voice note, lets the user hear it, and hands it over. */
export function VoiceRecorderScreen({ onBack, onSend }: VoiceRecorderScreenProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const voice = useVoiceRecorder();
  const playback = usePlayback();
  const { phase, durationMs, error } = voice;

  useEffect(() => {
    if (error === "denied") {
      themedAlert(
        translate("voiceRecorder.permissionTitle"),
        translate("voiceRecorder.permissionMessage"),
      );
    } else if (error) themedAlert(translate("common.error"));
  }, [error, translate]);

  const play = () => {
    const uri = voice.fileUri;
    if (!uri) return;
    playback.play(uri).catch((reason) => {
      themedAlert(translate("common.error"), messageOf(reason));
    });
  };
  const discard = () => {
    playback.stop();
    void voice.discard();
  };
  const send = () => {
    playback.stop();
    const file = voice.take();
    if (file) onSend(file.uri, file.durationMs);
  };

  const isRecorded = phase === "recorded";
  const hint = playback.isPlaying ? "playing" : isRecorded ? "send" : phase;
  const shownMs = playback.isPlaying ? playback.positionMs : durationMs;
  return (
    <View style={styles.page}>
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
          progress={playback.isPlaying ? playback.positionMs / durationMs : 1}
        />
        <Text
          allowFontScaling={false}
          style={[styles.time, { color: phase === "recording" ? t.danger : t.text }]}
        >
          {formatMs(shownMs)}
        </Text>
        <View style={styles.controls}>
          {isRecorded ? (
            <>
              <RoundButton
                icon="Trash"
                label={translate("common.delete")}
                color={t.surface2}
                ink={t.danger}
                onPress={discard}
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
              onPress={() => void voice.stop()}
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
  time: { fontFamily: FONTS.mono, fontSize: 44 },
  controls: { flexDirection: "row", alignItems: "center", gap: 28, minHeight: 84 },
  button: { alignItems: "center", justifyContent: "center" },
  dimmed: { opacity: 0.7 },
  square: { width: 26, height: 26, borderRadius: 5 },
});
