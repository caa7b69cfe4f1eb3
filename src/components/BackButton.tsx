import { useTranslation } from "react-i18next";
import type { ThemePalette } from "@/theme";
import { IconButton } from "./IconButton";

/** At the left of a title bar. */
export function BackButton({ t, onPress }: { t: ThemePalette; onPress: () => void }) {
  const { t: translate } = useTranslation();
  return <IconButton t={t} icon="ArrowLeft" label={translate("common.back")} onPress={onPress} />;
}
