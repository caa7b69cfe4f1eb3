import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import type { ThemePalette } from "@/theme";
import type { ButtonProps } from "./Button";
import { GhostButton } from "./GhostButton";
import { PrimaryButton } from "./PrimaryButton";

export interface DialogButtonsProps {
  t: ThemePalette;
  /** Of what the dialog is for; "Save" where nothing else is given. */
  label?: string;
  disabled?: ButtonProps["disabled"];
  busy?: boolean;
  onCancel: () => void;
  onDone: () => void;
}

/** At the end of a small dialog: leave all as it was, or take over what was written. */
export function DialogButtons({ t, label, onCancel, onDone, ...state }: DialogButtonsProps) {
  const { t: translate } = useTranslation();
  return (
    <View style={styles.buttons}>
      <GhostButton
        t={t}
        label={translate("common.cancel")}
        onPress={onCancel}
        style={styles.button}
      />
      <PrimaryButton
        t={t}
        {...state}
        label={label ?? translate("common.save")}
        onPress={onDone}
        style={styles.button}
      />
    </View>
  );
}

const styles = StyleSheet.create({
  buttons: { flexDirection: "row", gap: 10 },
  button: { flex: 1, paddingHorizontal: 12 },
});
