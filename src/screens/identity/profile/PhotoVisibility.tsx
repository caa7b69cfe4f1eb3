import { useTranslation } from "react-i18next";
import { Pressable, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { broadcastProfileUpdate } from "@/socket/profile/broadcast";
import { useIdentity } from "@/store/identity";
import { type Preferences, usePreferences } from "@/store/preferences";
import { FONTS, useTheme } from "@/theme";

type Visibility = Preferences["photoVis"];

const CHOICES: readonly { value: Visibility; label: string }[] = [
  { value: "all", label: "profile.all" },
  { value: "contacts", label: "profile.contacts" },
  { value: "none", label: "profile.nobody" },
];

/** Contacts who may no longer have the photo are told to forget it. */
async function choose(value: Visibility): Promise<void> {
  await usePreferences.getState().set("photoVis", value);
  const { identity } = useIdentity.getState();
  if (identity) await broadcastProfileUpdate(identity).catch(() => {});
}

export function PhotoVisibility() {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const chosen = usePreferences((s) => s.photoVis);
  return (
    <View style={styles.row}>
      <AppText t={t}>{translate("profile.profilePhoto")}</AppText>
      <View
        role="radiogroup"
        aria-label={translate("profile.profilePhoto")}
        style={[styles.parts, { borderColor: t.borderStrong, borderRadius: t.radiusS }]}
      >
        {CHOICES.map(({ value, label }) => (
          <Pressable
            key={value}
            role="radio"
            aria-checked={value === chosen}
            aria-label={translate(label)}
            onPress={() => void choose(value).catch(() => {})}
            style={[styles.part, value === chosen && { backgroundColor: t.accent }]}
          >
            <AppText
              t={t}
              kind="label"
              numberOfLines={1}
              color={value === chosen ? t.accentInk : t.textDim}
              style={value === chosen && styles.chosen}
            >
              {translate(label)}
            </AppText>
          </Pressable>
        ))}
      </View>
    </View>
  );
}

const styles = StyleSheet.create({
  row: { gap: 8, padding: 16 },
  parts: { flexDirection: "row", borderWidth: 1, overflow: "hidden" },
  part: {
    flex: 1,
    minHeight: 48,
    paddingHorizontal: 4,
    alignItems: "center",
    justifyContent: "center",
  },
  chosen: { fontFamily: FONTS.monoMedium },
});
