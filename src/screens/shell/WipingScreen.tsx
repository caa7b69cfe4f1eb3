/*
 * Draws a still page with a shield and a caption in the danger colour. It has no button and no
 * callback: it neither starts the wiping nor learns of its end.
 */
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Icon } from "@/components/Icon";
import { VAULT_DARK } from "@/theme";

/** The same in every palette. */
export function WipingScreen() {
  const t = VAULT_DARK;
  const { t: translate } = useTranslation();
  return (
    <View style={styles.page}>
      <Icon name="Shield" size={64} color={t.danger} />
      <AppText t={t} kind="label" color={t.danger} style={styles.caption}>
        {translate("common.wipingData")}
      </AppText>
    </View>
  );
}

/**
 * The background is fixed too, not taken from the palette.
 */
const styles = StyleSheet.create({
  page: {
    flex: 1,
    alignItems: "center",
    justifyContent: "center",
    gap: 24,
    backgroundColor: "#000000",
  },
  caption: { letterSpacing: 4 },
});
