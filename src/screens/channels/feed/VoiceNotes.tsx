/*
 * Draws one row for each voice note that isn't posted yet, with its length and its state. A note
 * being sent has a spinner; one that isn't has an alert and two buttons, which hand the whole note
 * back to the parent. No state is kept here: a row changes or goes only when the parent passes
 * other notes.
 */
import { useTranslation } from "react-i18next";
import { ActivityIndicator, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Icon } from "@/components/Icon";
import { IconButton } from "@/components/IconButton";
import type { VoiceNote } from "@/store/channels/unposted";
import type { ThemePalette } from "@/theme";
import { formatMs } from "@/utils/formatMs";

interface VoiceNotesProps {
  t: ThemePalette;
  notes: readonly VoiceNote[];
  /**
   * Offered only while the note isn't being sent, so a second try can't be started from here
   * during the first.
   */
  onSendAgain: (note: VoiceNote) => void;
  onRemove: (note: VoiceNote) => void;
}

/** Over the composer: what is on its way, and what couldn't be sent. */
export function VoiceNotes({ t, notes, onSendAgain, onRemove }: VoiceNotesProps) {
  const { t: translate } = useTranslation();
  // With no notes this is an empty array, which takes up no room.
  return notes.map((note) => (
    <View key={note.id} style={[styles.note, { borderTopColor: t.divider }]}>
      <Icon name="Mic" size={18} color={t.textDim} />
      <AppText t={t} kind="mono" color={t.textDim}>
        {formatMs(note.durationMs)}
      </AppText>
      {note.isSending ? (
        <>
          <View style={styles.text} />
          <ActivityIndicator color={t.accent} />
        </>
      ) : (
        <>
          <AppText t={t} role="alert" color={t.danger} style={styles.text}>
            {translate("channels.voiceNotSent")}
          </AppText>
          <IconButton
            t={t}
            icon="Refresh"
            label={translate("channels.sendVoiceAgain")}
            color={t.accent}
            onPress={() => onSendAgain(note)}
          />
          <IconButton
            t={t}
            icon="X"
            label={translate("channels.deleteVoice")}
            onPress={() => onRemove(note)}
          />
        </>
      )}
    </View>
  ));
}

/**
 * `text` also styles the empty view of a note being sent, which fills the middle and keeps the
 * spinner at the right edge.
 */
const styles = StyleSheet.create({
  note: {
    flexDirection: "row",
    alignItems: "center",
    gap: 8,
    minHeight: 52,
    paddingHorizontal: 16,
    borderTopWidth: 1,
  },
  text: { flex: 1 },
});
