import { useTranslation } from "react-i18next";
import type { ThemePalette } from "@/theme";
import { useBackStep } from "./backSteps";
import { IconButton } from "./IconButton";

interface BackButtonProps {
  t: ThemePalette;
  /** Read out by screen readers in place of "Back". */
  label?: string;
  onPress: () => void;
}

/** At the left of a title bar. The back key does the same. */
export function BackButton({ t, label, onPress }: BackButtonProps) {
  const { t: translate } = useTranslation();
  useBackStep(onPress);
  return (
    <IconButton
      t={t}
      icon="ArrowLeft"
      label={label ?? translate("common.back")}
      onPress={onPress}
    />
  );
}
