import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import type { ThemePalette } from "@/theme";
import { inkFromId, type Sender } from "./sender";

/** Over a received message. */
export function SenderLine({ t, sender }: { t: ThemePalette; sender: Sender }) {
  const { t: translate } = useTranslation();
  const { name, id, badge } = sender;
  return (
    <View style={styles.line}>
      <AppText t={t} kind="caption" color={inkFromId(id, t)} numberOfLines={1} style={styles.name}>
        {name}
      </AppText>
      {badge ? (
        <View style={[styles.badge, { borderColor: t.accent }]}>
          <AppText t={t} kind="caption" color={t.accent} style={styles.small}>
            {translate(badge === "mod" ? "groupChat.modBadge" : "groupAdmin.roleAdmin")}
          </AppText>
        </View>
      ) : null}
    </View>
  );
}

const styles = StyleSheet.create({
  line: {
    flexDirection: "row",
    alignItems: "center",
    gap: 6,
    paddingHorizontal: 6,
    paddingBottom: 3,
  },
  name: { flexShrink: 1, fontWeight: "600" },
  badge: { borderWidth: 1, borderRadius: 6, paddingHorizontal: 4 },
  small: { fontSize: 9, lineHeight: 13 },
});
