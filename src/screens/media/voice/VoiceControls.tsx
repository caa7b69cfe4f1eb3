/*
 * Shows one large button to record and stop while there is no file, then buttons to delete, play
 * and send it. It keeps no state of its own: `voice` and `playback` belong to the parent, and a
 * tap calls their methods.
 */
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import type { ThemePalette } from "@/theme";
import type { usePlayback } from "./usePlayback";
import type { useVoiceRecorder } from "./useVoiceRecorder";
import { VoiceButton } from "./VoiceButton";

interface VoiceControlsProps {
  t: ThemePalette;
  voice: ReturnType<typeof useVoiceRecorder>;
  playback: ReturnType<typeof usePlayback>;
  /**
   * While true, delete is disabled and send shows a spinner, but play can still be used.
   */
  isSending?: boolean;
  /**
   * Gets no file, so the caller has to take it from `voice`.
   */
  onSend: () => void;
}

/** Records, then lets the user hear it, throw it away or send it. */
export function VoiceControls({ t, voice, playback, isSending, onSend }: VoiceControlsProps) {
  const { t: translate } = useTranslation();
  const { phase, file } = voice;
  // The file decides, not the phase. During a stop the phase is still "recording" and the stop
  // button stays; another tap then finds no recording to stop.
  if (!file) {
    const isRecording = phase === "recording";
    return (
      <View style={styles.controls}>
        <VoiceButton
          large
          icon={isRecording ? undefined : "Mic"}
          label={translate(isRecording ? "voiceRecorder.stop" : "voiceRecorder.record")}
          color={isRecording ? t.danger : t.accent}
          ink={isRecording ? "#ffffff" : t.accentInk}
          disabled={phase === "starting"}
          onPress={() => void (isRecording ? voice.stop() : voice.start())}
        />
      </View>
    );
  }
  const { isPlaying } = playback;
  return (
    <View style={styles.controls}>
      <VoiceButton
        icon="Trash"
        label={translate("common.delete")}
        color={t.surface2}
        ink={t.danger}
        disabled={isSending}
        onPress={() => {
          // Playback ends first, because `discard` removes the file it plays from.
          playback.stop();
          void voice.discard();
        }}
      />
      <VoiceButton
        large
        icon={isPlaying ? "Pause" : "Play"}
        label={translate(isPlaying ? "player.stop" : "player.play")}
        color={t.surface2}
        ink={t.text}
        onPress={() => (isPlaying ? playback.stop() : void playback.play(file.uri))}
      />
      <VoiceButton
        icon="Send"
        label={translate("voiceRecorder.send")}
        color={t.accent}
        ink={t.accentInk}
        isBusy={isSending}
        onPress={() => {
          // Otherwise the recording would go on sounding while it is sent.
          playback.stop();
          onSend();
        }}
      />
    </View>
  );
}

const styles = StyleSheet.create({
  controls: {
    flexDirection: "row",
    alignItems: "center",
    justifyContent: "center",
    gap: 28,
    minHeight: 84,
  },
});
