/*
 * Draws a contact as a checkbox row with avatar, name, ID and a round mark; the parent keeps the
 * choice and is told of a tap through `onToggle`.
 */
import { memo } from "react";
import { Pressable, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { ContactAvatar } from "@/components/ContactAvatar";
import { Icon } from "@/components/Icon";
import type { ThemePalette } from "@/theme";
import type { Contact } from "@/types/contact";

interface MemberRowProps {
  t: ThemePalette;
  contact: Contact;
  isChosen: boolean;
  onToggle: (orvelId: string) => void;
}

/**
 * `memo` compares the props by reference, so a row is spared a redraw as long as the parent passes
 * the same theme, contact and handler. `onToggle` gets the ID as its argument, which lets one
 * stable handler serve the whole list; a closure made per row would defeat this.
 */
export const MemberRow = memo(function MemberRow(props: MemberRowProps) {
  const { t, contact, isChosen, onToggle } = props;
  const { orvelId, name } = contact;
  return (
    <Pressable
      role="checkbox"
      aria-checked={isChosen}
      aria-label={name}
      onPress={() => onToggle(orvelId)}
      style={({ pressed }) => [styles.row, pressed && { backgroundColor: t.surface2 }]}
    >
      <ContactAvatar t={t} size={32} contact={contact} />
      <View style={styles.texts}>
        <AppText t={t} numberOfLines={1}>
          {name}
        </AppText>
        <AppText t={t} kind="mono" color={t.textDim} numberOfLines={1} style={styles.id}>
          {orvelId}
        </AppText>
      </View>
      <View
        style={[
          styles.mark,
          { borderColor: isChosen ? t.accent : t.borderStrong },
          isChosen && { backgroundColor: t.accent },
        ]}
      >
        {isChosen ? <Icon name="Check" size={14} strokeWidth={3} color={t.accentInk} /> : null}
      </View>
    </Pressable>
  );
});

/**
 * The mark has its border in both states and changes just the colours, so a tap doesn't shift the
 * row. `texts` takes the width left over, which keeps the mark at the edge beside long names.
 */
const styles = StyleSheet.create({
  row: {
    flexDirection: "row",
    alignItems: "center",
    gap: 12,
    minHeight: 56,
    paddingHorizontal: 16,
  },
  texts: { flex: 1 },
  id: { fontSize: 11, lineHeight: 15 },
  mark: {
    width: 24,
    height: 24,
    borderRadius: 12,
    borderWidth: 2,
    alignItems: "center",
    justifyContent: "center",
  },
});
