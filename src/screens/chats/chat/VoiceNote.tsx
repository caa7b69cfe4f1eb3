/*
 * Shows the voice recorder over the chat and, once it hands over a recording, closes and sends it
 * as an audio message.
 */
import { StyleSheet, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { Modal } from "@/components/Modal";
import { refusedByZeroTrust, sendAndTell } from "@/screens/media/sendAndTell";
import { VoiceRecorderScreen } from "@/screens/media/VoiceRecorderScreen";
import { sendMedia } from "@/socket/sendMedia";
import { useIdentity } from "@/store/identity";
import { useTheme } from "@/theme";

interface VoiceNoteProps {
  chatId: string;
  visible: boolean;
  onClose: () => void;
  onSent: () => void;
}

/** The recorder over the chat. */
export function VoiceNote({ chatId, visible, onClose, onSent }: VoiceNoteProps) {
  const { t } = useTheme();
  const { top } = useSafeAreaInsets();
  const send = (uri: string, durationMs: number) => {
    const { identity } = useIdentity.getState();
    // Refused before onClose is called, so the recorder stays open and learns from false that
    // nothing was sent.
    if (!identity || refusedByZeroTrust(chatId)) return false;
    onClose();
    onSent();
    // Whole seconds, at least one: 2600 ms gives 3, and 400 ms, which rounds to 0, gives 1.
    const body = `[audio:${Math.max(1, Math.round(durationMs / 1000))}s]`;
    const draft = { type: "audio", body, mediaUri: uri };
    // Not awaited: the recorder is closed by now, and true only means that the recording was taken
    // over, not that it has arrived.
    void sendAndTell(() => sendMedia({ identity, chatId, draft }));
    return true;
  };
  return (
    <Modal statusBarTranslucent visible={visible} animationType="slide" onRequestClose={onClose}>
      <View style={[styles.page, { paddingTop: top, backgroundColor: t.bg }]}>
        {visible ? <VoiceRecorderScreen onBack={onClose} onSend={send} /> : null}
      </View>
    </Modal>
  );
}

const styles = StyleSheet.create({ page: { flex: 1 } });
