/*
 * Asks for a contact's nickname in a dialog, with a button to clear one that exists. The text
 * being typed lives in the inner editor and reaches the caller trimmed, or as null. The dialog
 * neither stores the name nor hides itself, so the caller has to do both.
 */
import { useTranslation } from "react-i18next";
import { Pressable, StyleSheet } from "react-native";
import { AppText } from "@/components/AppText";
import { DialogForm } from "@/components/DialogForm";
import { TOUCH_SIZE } from "@/components/metrics";
import { OverlayModal } from "@/components/OverlayModal";
import { TextField } from "@/components/TextField";
import { useWriting } from "@/components/useWriting";
import { useTheme } from "@/theme";

/**
 * Limits typing in the field; save doesn't check the length again.
 */
const NICKNAME_MAX_LEN = 40;

interface NicknameModalProps {
  visible: boolean;
  /**
   * Null starts with an empty field and without the button that clears.
   */
  value: string | null;
  /** What shows without a nickname. */
  profileName: string;
  /** Null clears it. */
  onSave: (nickname: string | null) => void;
  onCancel: () => void;
}

/** For the name that only the user sees. */
export function NicknameModal({ visible, ...rest }: NicknameModalProps) {
  // The key mounts a new editor when the stored nickname changes, so that its field starts from
  // the new value.
  return (
    <OverlayModal visible={visible} onClose={rest.onCancel}>
      <Editor key={rest.value} {...rest} />
    </OverlayModal>
  );
}

function Editor(props: Omit<NicknameModalProps, "visible">) {
  const { value, profileName, onSave, onCancel } = props;
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const nickname = useWriting(value ?? "");
  const before = value?.trim() ?? "";
  // Spaces at the ends don't count: with "Ann" stored, " Ann " is the same. It is a function so
  // that it reads the text of the moment it is called.
  const isSame = () => nickname.current().trim() === before;
  // The keyboard's submit key gets here too, without the dialog's done button, hence the second
  // check. An emptied field becomes null and so clears the nickname.
  const save = () => {
    if (!isSame()) onSave(nickname.current().trim() || null);
  };
  return (
    <DialogForm
      t={t}
      title={translate("contactDetail.nicknameTitle")}
      text={translate("contactDetail.nicknameDesc", { name: profileName })}
      disabled={isSame}
      onCancel={onCancel}
      onDone={save}
    >
      <TextField
        t={t}
        autoFocus
        keyboard="name"
        enterKeyHint="done"
        maxLength={NICKNAME_MAX_LEN}
        label={translate("addContact.nicknamePlaceholder")} // too long to stand in the field
        {...nickname.field}
        onSubmit={save}
      />
      {before ? (
        <Pressable role="button" onPress={() => onSave(null)} style={styles.clear}>
          <AppText t={t} color={t.danger}>
            {translate("contactDetail.nicknameClear")}
          </AppText>
        </Pressable>
      ) : null}
    </DialogForm>
  );
}

const styles = StyleSheet.create({
  clear: { alignSelf: "flex-start", justifyContent: "center", minHeight: TOUCH_SIZE },
});
