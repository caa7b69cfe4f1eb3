/*
 * Shows a modal with one input and hands the trimmed text to `onAdd`. The form is mounted only
 * while `visible` is true, so the state of its hooks starts anew with each opening. The done key
 * of the keyboard and the button of the dialog run the same `add`.
 */
import { useTranslation } from "react-i18next";
import { StyleSheet, TextInput } from "react-native";
import { AppText } from "@/components/AppText";
import { DialogButtons } from "@/components/DialogButtons";
import { DialogCard } from "@/components/DialogCard";
import { OverlayModal } from "@/components/OverlayModal";
import { useFirstFocus } from "@/components/useFirstFocus";
import { useWriting } from "@/components/useWriting";
import { FONTS, type ThemePalette } from "@/theme";

interface TextDialogProps {
  t: ThemePalette;
  visible: boolean;
  /**
   * Colours the typed letters only; the background of the input stays the same.
   */
  colour: string;
  onCancel: () => void;
  /**
   * Never gets an empty text. The dialog doesn't close itself afterwards: the caller has to set
   * `visible` to false.
   */
  onAdd: (text: string) => void;
}

/** Asks for a text that is put on a photo. */
export const TextDialog = ({ visible, ...props }: TextDialogProps) => (
  <OverlayModal visible={visible} onClose={props.onCancel}>
    {visible ? <Writing {...props} /> : null}
  </OverlayModal>
);

function Writing({ t, colour, onCancel, onAdd }: Omit<TextDialogProps, "visible">) {
  const { t: translate } = useTranslation();
  const text = useWriting();
  const firstFocus = useFirstFocus(true);
  const add = () => {
    // "  Hi  " is passed on as "Hi". Spaces alone leave an empty string, so nothing is called and
    // the dialog stays open.
    const written = text.current().trim();
    if (written) onAdd(written);
  };
  return (
    <DialogCard t={t}>
      <AppText t={t} kind="label">
        {translate("viewOnce.addText")}
      </AppText>
      <TextInput
        {...firstFocus}
        aria-label={translate("viewOnce.addText")}
        placeholder={translate("viewOnce.textPlaceholder")}
        placeholderTextColor="#d8d8dc"
        value={text.field.value}
        onChangeText={text.field.onChange}
        onSubmitEditing={add}
        enterKeyHint="done"
        style={[styles.input, { color: colour, borderRadius: t.radius }]}
      />
      <DialogButtons
        t={t}
        label={translate("viewOnce.addTextBtn")}
        onCancel={onCancel}
        onDone={add}
      />
    </DialogCard>
  );
}

const styles = StyleSheet.create({
  input: {
    minHeight: 52,
    paddingHorizontal: 16,
    fontFamily: FONTS.bold,
    fontSize: 22,
    backgroundColor: "#6c6c70", // white and black can both be read on it
    outlineStyle: "solid",
    outlineWidth: 0,
  },
});
