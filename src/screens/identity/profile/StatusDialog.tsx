/*
 * Edits the profile's status line in a dialog. StatusDialog mounts the editor only while it is
 * visible, so text that was typed but not saved is gone after closing. The editor passes the
 * trimmed text to updateStatus and closes when that succeeds; otherwise it shows the reason.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { Pressable, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { DialogForm } from "@/components/DialogForm";
import { OverlayModal } from "@/components/OverlayModal";
import { TextField } from "@/components/TextField";
import { themedAlert } from "@/components/themedAlert";
import { useLargeText } from "@/components/useLargeText";
import { useWriting } from "@/components/useWriting";
import { reasonOf } from "@/i18n/reasonOf";
import { useIdentity } from "@/store/identity";
import { useTheme } from "@/theme";

/**
 * Used for the field's limit and for the counter, which counts the text as typed. "busy " reads
 * 5/80, though only the 4 letters are saved.
 */
const STATUS_MAX_LEN = 80;

export function StatusDialog({ visible, onClose }: { visible: boolean; onClose: () => void }) {
  // The Pressable fills the layer and comes first, so the editor lies over it and only a press
  // beside the editor closes the dialog. Screen readers and the keyboard pass it by.
  return (
    <OverlayModal visible={visible} onClose={onClose}>
      <Pressable aria-hidden focusable={false} onPress={onClose} style={StyleSheet.absoluteFill} />
      {visible ? <Editor onClose={onClose} /> : null}
    </OverlayModal>
  );
}

/** Made anew for each opening. */
function Editor({ onClose }: { onClose: () => void }) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  // Read once without subscribing, since it only gives the text to begin with.
  const status = useWriting(useIdentity.getState().profileStatus);
  const isLarge = useLargeText();
  const [isSaving, setSaving] = useState(false);
  // Empty text is let through, so clearing the field clears the status.
  const save = async () => {
    // Taken back only on failure, because success ends in onClose, which is to take the editor
    // away.
    setSaving(true);
    try {
      await useIdentity.getState().updateStatus(status.current().trim());
      onClose();
    } catch (error) {
      themedAlert(translate("common.error"), reasonOf(error));
      setSaving(false); // it stays open, with what was typed
    }
  };
  // Large letters leave the placeholder out; the aria-label still names the field.
  return (
    <DialogForm
      t={t}
      title={translate("profile.editStatus")}
      busy={isSaving}
      onCancel={onClose}
      onDone={() => void save()}
    >
      <View style={styles.field}>
        <TextField
          t={t}
          autoFocus
          aria-label={translate("profile.editStatus")}
          placeholder={isLarge ? undefined : translate("profile.statusPlaceholder")}
          enterKeyHint="done"
          maxLength={STATUS_MAX_LEN}
          {...status.field}
          onSubmit={() => void save()}
        />
        <AppText t={t} kind="caption" style={styles.counter}>
          {`${status.text.length}/${STATUS_MAX_LEN}`}
        </AppText>
      </View>
    </DialogForm>
  );
}

const styles = StyleSheet.create({
  field: { gap: 6 },
  counter: { textAlign: "right", paddingHorizontal: 4 },
});
