import { StyleSheet, useWindowDimensions, View } from "react-native";
import type { ThemePalette } from "@/theme";
import { AppText } from "./AppText";
import { Icon } from "./Icon";
import type { IconName } from "./icons";

/** On a narrower screen, or with larger letters, its words would leave the title no room. */
const WORDS_FIT_FROM_PX = 340;

interface TitleBadgeProps {
  t: ThemePalette;
  icon: IconName;
  label: string;
}

/** Says in a title bar what is special about the page. */
export function TitleBadge({ t, icon, label }: TitleBadgeProps) {
  const { width, fontScale } = useWindowDimensions();
  const hasWords = width / fontScale >= WORDS_FIT_FROM_PX;
  return (
    <View role={hasWords ? undefined : "img"} aria-label={label} style={styles.badge}>
      <Icon name={icon} size={13} color={t.accent} />
      {hasWords ? (
        <AppText t={t} kind="label" color={t.accent}>
          {label}
        </AppText>
      ) : null}
    </View>
  );
}

const styles = StyleSheet.create({
  badge: { flexDirection: "row", alignItems: "center", gap: 5, paddingRight: 10 },
});
