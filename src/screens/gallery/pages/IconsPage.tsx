import { StyleSheet, Text, View } from "react-native";
import { Icon } from "@/components/Icon";
import { ICONS, type IconName } from "@/components/icons";
import type { ThemePalette } from "@/theme";

const NAMES = Object.keys(ICONS) as IconName[];

export function IconsPage({ t }: { t: ThemePalette }) {
  return (
    <View style={styles.page}>
      {NAMES.map((name) => (
        <View key={name} style={styles.icon}>
          <Icon name={name} color={t.text} />
          <Text style={[styles.name, { color: t.textDim, fontFamily: t.font }]}>{name}</Text>
        </View>
      ))}
    </View>
  );
}

const styles = StyleSheet.create({
  page: { flexDirection: "row", flexWrap: "wrap", padding: 8 },
  icon: { width: "20%", alignItems: "center", gap: 4, paddingVertical: 8 },
  name: { fontSize: 10, textAlign: "center" },
});
