import { Pressable, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Avatar } from "@/components/Avatar";
import { TOUCH_SIZE } from "@/components/metrics";
import { useContacts } from "@/store/contacts";
import { useIdentity } from "@/store/identity";
import { useTheme } from "@/theme";
import { mentionQuery, mentionsFor, withMention } from "./mentions";
import { colorFromId } from "./sender";

interface MentionListProps {
  members: readonly string[];
  text: string;
  onChange: (text: string) => void;
}

/** Over the field, while the text ends with the beginning of a member's name. */
export function MentionList({ members, text, onChange }: MentionListProps) {
  const { t } = useTheme();
  const contacts = useContacts((s) => s.contacts);
  const ownId = useIdentity((s) => s.identity?.orvelId ?? null);
  const query = mentionQuery(text);
  if (query === null) return null;
  const contactOf = (id: string) => contacts.find(({ orvelId }) => orvelId === id);
  const found = mentionsFor(query, members, ownId, contactOf);
  if (found.length === 0) return null;
  return (
    <View style={[styles.list, { backgroundColor: t.surface, borderTopColor: t.divider }]}>
      {found.map(({ orvelId, name, publicName, contact }) => (
        <Pressable
          key={orvelId}
          role="button"
          onPress={() => onChange(withMention(text, publicName))}
          style={({ pressed }) => [styles.row, pressed && { backgroundColor: t.surface2 }]}
        >
          <Avatar
            t={t}
            size={28}
            name={name}
            color={contact?.color || colorFromId(orvelId)}
            photoUri={contact?.avatarImage}
            seed={contact?.publicKeyB64 || orvelId}
          />
          <AppText t={t} numberOfLines={1} style={styles.name}>
            {`@${name}`}
          </AppText>
        </Pressable>
      ))}
    </View>
  );
}

const styles = StyleSheet.create({
  list: { borderTopWidth: 1 },
  row: {
    flexDirection: "row",
    alignItems: "center",
    gap: 10,
    minHeight: TOUCH_SIZE,
    paddingHorizontal: 16,
  },
  name: { flex: 1 },
});
