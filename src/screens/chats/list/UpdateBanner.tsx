/*
 * Shows that a newer version exists, with a way to the store page and a button to dismiss it. What
 * to tell is worked out by updateToTell from the version store and the duress flag. Notices uses
 * the same hook for its ranking, so the banner isn't chosen when it would have nothing to say.
 */
import { useTranslation } from "react-i18next";
import { Linking, Pressable, StyleSheet, View } from "react-native";
import { useShallow } from "zustand/react/shallow";
import { AppText } from "@/components/AppText";
import { useClosing } from "@/components/closings";
import { Icon } from "@/components/Icon";
import { IconButton } from "@/components/IconButton";
import { STORE_URL, updateToTell, useAppVersion } from "@/store/appVersion";
import { usePreferences } from "@/store/preferences";
import { useTheme } from "@/theme";

/** Null: there is none, or the user has seen enough of it. */
export function useNewVersion() {
  // With duress active a version demanded by the relay isn't told, though a generally available
  // one still is.
  const isDecoy = usePreferences((s) => s.duressActive);
  // Compares the result field by field, so an equal version in a new object doesn't cause another
  // render.
  return useAppVersion(useShallow((state) => updateToTell(state, isDecoy)));
}

/** The relay knows of a newer version of the app. */
export function UpdateBanner() {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const update = useNewVersion();
  const dismiss = useAppVersion((s) => s.dismissBanner);
  useClosing(update !== null);
  if (!update) return null;
  const { version, isNeeded } = update;
  // The link and the X are siblings, so dismissing doesn't open the store page. A page that can't
  // be opened is passed over silently.
  return (
    <View style={[styles.card, { backgroundColor: t.surface, borderColor: t.border }]}>
      <Icon name="Download" size={20} color={t.accent} />
      <Pressable
        role="button"
        aria-label={translate("appVersion.bannerCta")}
        onPress={() => void Linking.openURL(STORE_URL).catch(() => {})}
        style={styles.texts}
      >
        <AppText t={t} kind="secondary" color={t.text}>
          {translate(isNeeded ? "appVersion.neededTitle" : "appVersion.bannerTitle", { version })}
        </AppText>
        <AppText t={t} kind="secondary" color={t.accent}>
          {translate("appVersion.bannerCta")}
        </AppText>
      </Pressable>
      <IconButton t={t} icon="X" label={translate("appVersion.dismiss")} onPress={dismiss} />
    </View>
  );
}

const styles = StyleSheet.create({
  card: {
    flexDirection: "row",
    alignItems: "center",
    gap: 12,
    marginHorizontal: 16,
    marginBottom: 10,
    paddingLeft: 16,
    paddingVertical: 8,
    borderWidth: 1,
    borderRadius: 14,
  },
  texts: { flex: 1, gap: 2 },
});
