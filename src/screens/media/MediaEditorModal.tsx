import { useState } from "react";
import { Modal, StyleSheet, View } from "react-native";
import { GhostButton } from "@/components/GhostButton";
import { Picture } from "@/components/Picture";
import { PrimaryButton } from "@/components/PrimaryButton";
import { TextField } from "@/components/TextField";
import type { ThemePalette } from "@/theme";

interface MediaEditorModalProps {
  t: ThemePalette;
  visible: boolean;
  imageUri: string | null;
  captionPlaceholder?: string;
  allowViewOnce?: boolean;
  onCancel: () => void;
  onSend: (result: { uri: string; caption: string; isViewOnce: boolean }) => void;
}

/** PLACEHOLDER of a neighbour's file. */
export function MediaEditorModal(props: MediaEditorModalProps) {
  const { t, visible, imageUri, captionPlaceholder, onCancel, onSend } = props;
  const [caption, setCaption] = useState("");
  if (!visible || !imageUri) return null;
  return (
    <Modal visible onRequestClose={onCancel}>
      <View style={[styles.page, { backgroundColor: t.bg }]}>
        <Picture uri={imageUri} resizeMode="contain" style={styles.page} />
        <TextField t={t} value={caption} onChange={setCaption} placeholder={captionPlaceholder} />
        <GhostButton t={t} label="cancel" onPress={onCancel} />
        <PrimaryButton
          t={t}
          label="send"
          onPress={() => onSend({ uri: imageUri, caption: caption.trim(), isViewOnce: false })}
        />
      </View>
    </Modal>
  );
}

const styles = StyleSheet.create({ page: { flex: 1 } });
