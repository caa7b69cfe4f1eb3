/*
 * Draws a small check mark in the accent colour, exposed to screen readers as one image with a
 * translated label, since it has no text.
 */
import { useTranslation } from "react-i18next";
import { View } from "react-native";
import type { ThemePalette } from "@/theme";
import { Icon } from "./Icon";

/** Beside the name of a verified contact. */
export function VerifiedTick({ t }: { t: ThemePalette }) {
  const { t: translate } = useTranslation();
  return (
    <View role="img" aria-label={translate("incomingCall.verified")}>
      <Icon name="Check" size={14} strokeWidth={2.6} color={t.accent} />
    </View>
  );
}
