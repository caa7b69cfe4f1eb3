import { useTranslation } from "react-i18next";
import { StyleSheet } from "react-native";
import type { ThemePalette } from "@/theme";
import type { ButtonProps } from "./Button";
import { ButtonRow } from "./ButtonRow";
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
    <ButtonRow gap={10}>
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
    </ButtonRow>
  );
}

const styles = StyleSheet.create({ button: { flexGrow: 1, paddingHorizontal: 12 } });
