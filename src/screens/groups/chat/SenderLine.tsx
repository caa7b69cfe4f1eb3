/*
 * Draws the line that says who sent a message: the name, the ID where the name alone would be
 * ambiguous, and a badge for a role. All of this is decided before, in GroupBubble and senderOf.
 */
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import type { ThemePalette } from "@/theme";
import { inkFromId, type Sender } from "./sender";

interface SenderLineProps {
  t: ThemePalette;
  sender: Sender;
  /** The reader knows somebody else by that name. */
  hasNamesake: boolean;
}

/** Over a received message. */
export function SenderLine({ t, sender, hasNamesake }: SenderLineProps) {
  const { t: translate } = useTranslation();
  // The ink is worked out from the ID, so a contact who is renamed keeps the colour.
  const { name, id, badge } = sender;
  // A badge other than "mod" is labelled as admin.
  return (
    <View style={styles.line}>
      <AppText t={t} kind="caption" color={inkFromId(id, t)} numberOfLines={1} style={styles.name}>
        {name}
      </AppText>
      {hasNamesake ? (
        <AppText t={t} kind="mono" color={t.textDim} style={styles.id}>
          {id}
        </AppText>
      ) : null}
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

/**
 * The name may shrink but the ID may not, since a cut ID could fail to tell two namesakes apart.
 */
const styles = StyleSheet.create({
  line: {
    flexDirection: "row",
    alignItems: "center",
    gap: 6,
    paddingHorizontal: 6,
    paddingBottom: 3,
  },
  name: { flexShrink: 1, fontWeight: "600" },
  id: { flexShrink: 0, fontSize: 11, lineHeight: 16 },
  badge: { borderWidth: 1, borderRadius: 6, paddingHorizontal: 4 },
  small: { fontSize: 9, lineHeight: 13 },
});
