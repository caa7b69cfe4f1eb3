/*
 * Shows a contact as avatar, name and id, with room for a control at the end. The person part is
 * one `Pressable`, and `trailing` stands next to it rather than inside, so a tap on that control
 * doesn't also open the person.
 */
import type { ReactNode } from "react";
import { Pressable, StyleSheet, View } from "react-native";
import { ORVEL_ID_RE } from "@/net/relay";
import { FONTS, type ThemePalette } from "@/theme";
import type { Contact } from "@/types/contact";
import { AppText } from "./AppText";
import { ContactAvatar } from "./ContactAvatar";
import { VerifiedTick } from "./VerifiedTick";

interface PersonRowProps {
  t: ThemePalette;
  contact: Contact;
  avatarSize: number;
  /**
   * Without it the row is no button for screen readers, and a finger leaves no mark on it.
   */
  onPress?: () => void;
  /** Beside what `onPress` covers. */
  trailing?: ReactNode;
}

/** A contact in a list of people. */
export function PersonRow({ t, contact, avatarSize, onPress, trailing }: PersonRowProps) {
  const { orvelId, name, verified } = contact;
  // A name that has the form of an id is set in the monospaced font, like the id below it.
  return (
    <View style={styles.row}>
      <Pressable
        role={onPress ? "button" : undefined}
        disabled={!onPress}
        onPress={onPress}
        android_ripple={{ color: t.surface2 }}
        style={({ pressed }) => [
          styles.person,
          trailing ? styles.beforeTrailing : null,
          pressed && { backgroundColor: t.surface2 },
        ]}
      >
        <ContactAvatar t={t} size={avatarSize} contact={contact} />
        <View style={styles.texts}>
          <View style={styles.line}>
            <AppText
              t={t}
              kind="strong"
              numberOfLines={1}
              style={[styles.name, ORVEL_ID_RE.test(name) && styles.nameIsId]}
            >
              {name}
            </AppText>
            {verified ? <VerifiedTick t={t} /> : null}
          </View>
          <AppText t={t} kind="mono" color={t.textDim} numberOfLines={1} style={styles.id}>
            {orvelId}
          </AppText>
        </View>
      </Pressable>
      {trailing}
    </View>
  );
}

/**
 * The minimum height stands on the row and on the person, so the touch area is as high as the row.
 * `name` may shrink, which cuts a long name and leaves the tick in sight. `beforeTrailing` halves
 * the right padding from 16 to 8.
 */
const styles = StyleSheet.create({
  row: { flexDirection: "row", alignItems: "center", minHeight: 64 },
  person: {
    flex: 1,
    flexDirection: "row",
    alignItems: "center",
    gap: 12,
    minHeight: 64,
    paddingHorizontal: 16,
  },
  beforeTrailing: { paddingRight: 8 },
  texts: { flex: 1, gap: 1 },
  line: { flexDirection: "row", alignItems: "center", gap: 6 },
  name: { flexShrink: 1 },
  nameIsId: { fontFamily: FONTS.monoMedium, fontSize: 15 },
  id: { fontSize: 12, lineHeight: 16 },
});
