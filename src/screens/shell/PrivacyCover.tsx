/*
 * Draws a still page with a lock and a caption. It takes no props and uses a fixed palette instead
 * of the chosen theme, so it looks the same whatever screen it covers.
 */
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Icon } from "@/components/Icon";
import { VAULT_DARK } from "@/theme";

/** What the list of recent apps shows in place of the user's screen. */
export function PrivacyCover() {
  const t = VAULT_DARK;
  const { t: translate } = useTranslation();
  // The badge adds "1a" to the accent as its alpha, 26 of 255 or about 10 %. This works only while
  // the accent is written as six hex digits.
  return (
    <View style={styles.page}>
      <View style={[styles.badge, { borderColor: t.accent, backgroundColor: `${t.accent}1a` }]}>
        <Icon name="Lock" size={30} color={t.accent} />
      </View>
      <AppText t={t} kind="label" style={styles.caption}>
        {translate("common.secureSession")}
      </AppText>
    </View>
  );
}

const styles = StyleSheet.create({
  page: {
    flex: 1,
    alignItems: "center",
    justifyContent: "center",
    gap: 20,
    backgroundColor: "#050807",
  },
  badge: {
    width: 76,
    height: 76,
    borderRadius: 38,
    borderWidth: 1.5,
    alignItems: "center",
    justifyContent: "center",
  },
  caption: { fontSize: 10, letterSpacing: 2.4 },
});
