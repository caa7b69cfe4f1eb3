/*
 * Lets the user choose who gets to see the profile photo. A choice is written to the preferences,
 * from which the control reads its value back, and is then followed by a profile broadcast.
 */
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Segments } from "@/components/Segments";
import { broadcastProfileUpdate } from "@/socket/profile/broadcast";
import { useIdentity } from "@/store/identity";
import { type Preferences, usePreferences } from "@/store/preferences";
import { useTheme } from "@/theme";

type Visibility = Preferences["photoVis"];

/**
 * The labels are translation keys and become words only during render, so they follow a change of
 * language.
 */
const CHOICES: readonly { value: Visibility; label: string }[] = [
  { value: "all", label: "profile.all" },
  { value: "contacts", label: "profile.contacts" },
  { value: "none", label: "profile.nobody" },
];

/** Contacts who may no longer have the photo are told to forget it. */
async function choose(value: Visibility): Promise<void> {
  // Awaited, so the broadcast starts only once the new choice is set. If this fails, nothing is
  // broadcast.
  await usePreferences.getState().set("photoVis", value);
  const { identity } = useIdentity.getState();
  // The choice is already stored here, so a failed broadcast doesn't undo it. Without an identity
  // there is nobody to speak for, and the step is skipped.
  if (identity) await broadcastProfileUpdate(identity).catch(() => {});
}

export function PhotoVisibility() {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const chosen = usePreferences((s) => s.photoVis);
  return (
    <View style={styles.row}>
      <AppText t={t}>{translate("profile.profilePhoto")}</AppText>
      <Segments
        t={t}
        label={translate("profile.profilePhoto")}
        choices={CHOICES.map(({ value, label }) => ({ value, label: translate(label) }))}
        value={chosen}
        onChange={(value) => void choose(value).catch(() => {})}
      />
    </View>
  );
}

const styles = StyleSheet.create({ row: { gap: 8, padding: 16 } });
