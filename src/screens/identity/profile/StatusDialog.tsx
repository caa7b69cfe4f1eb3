import { useState } from "react";
import { useTranslation } from "react-i18next";
import { KeyboardAvoidingView, Pressable, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { DialogButtons } from "@/components/DialogButtons";
import { OverlayModal } from "@/components/OverlayModal";
import { TextField } from "@/components/TextField";
import { useIdentity } from "@/store/identity";
import { useTheme } from "@/theme";

const STATUS_MAX_LEN = 80;

export function StatusDialog({ visible, onClose }: { visible: boolean; onClose: () => void }) {
  return (
    <OverlayModal visible={visible} onClose={onClose}>
      <KeyboardAvoidingView behavior="padding" style={styles.place}>
        <Pressable aria-hidden focusable={false} onPress={onClose} style={styles.outside} />
        {visible ? <Editor onClose={onClose} /> : null}
      </KeyboardAvoidingView>
    </OverlayModal>
  );
}

/** Made anew for each opening. */
function Editor({ onClose }: { onClose: () => void }) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const [text, setText] = useState(() => useIdentity.getState().profileStatus);
  const [isSaving, setSaving] = useState(false);
  const save = async () => {
    setSaving(true);
    try {
      await useIdentity.getState().updateStatus(text.trim());
      onClose();
    } catch {
      setSaving(false); // it stays open, with what was typed
    }
  };
  const look = { backgroundColor: t.surface, borderColor: t.border, borderRadius: t.radiusL };
  return (
    <View style={[styles.card, look]}>
      <AppText t={t} kind="heading">
        {translate("profile.editStatus")}
      </AppText>
      <View style={styles.field}>
        <TextField
          t={t}
          autoFocus
          aria-label={translate("profile.editStatus")}
          placeholder={translate("profile.statusPlaceholder")}
          enterKeyHint="done"
          maxLength={STATUS_MAX_LEN}
          value={text}
          onChange={setText}
          onSubmit={() => void save()}
        />
        <AppText t={t} kind="caption" style={styles.counter}>
          {`${text.length}/${STATUS_MAX_LEN}`}
        </AppText>
      </View>
      <DialogButtons t={t} busy={isSaving} onCancel={onClose} onDone={() => void save()} />
    </View>
  );
}

const styles = StyleSheet.create({
  place: { flex: 1, alignSelf: "stretch", alignItems: "center", justifyContent: "center" },
  outside: { position: "absolute", inset: -24 },
  card: { width: "100%", maxWidth: 360, gap: 14, padding: 20, borderWidth: 1 },
  field: { gap: 6 },
  counter: { textAlign: "right", paddingHorizontal: 4 },
});
