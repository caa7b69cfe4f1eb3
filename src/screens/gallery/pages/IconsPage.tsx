/*
 * Shows each icon of the kit above its name, three to a row, in the text colour of the palette.
 */
import { StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Icon } from "@/components/Icon";
import { ICONS, type IconName } from "@/components/icons";
import type { ThemePalette } from "@/theme";

/**
 * Read from the icon table itself, so a new icon appears without a change here. The cast is needed
 * because Object.keys returns plain strings.
 */
const NAMES = Object.keys(ICONS) as IconName[];

export function IconsPage({ t }: { t: ThemePalette }) {
  return (
    <View style={styles.page}>
      {NAMES.map((name) => (
        <View key={name} style={styles.icon}>
          <Icon name={name} color={t.text} />
          <AppText t={t} kind="caption" style={styles.name}>
            {name}
          </AppText>
        </View>
      ))}
    </View>
  );
}

/**
 * Three icons of 33% make 99%, so they fit in one row and a fourth wraps.
 */
const styles = StyleSheet.create({
  page: { flexDirection: "row", flexWrap: "wrap", padding: 8 },
  icon: { width: "33%", alignItems: "center", gap: 4, paddingVertical: 8 },
  name: { textAlign: "center" },
});
