/*
 * Suggests members while a name is typed after "@". The source sits by the field and pushes the
 * text with its change handler to the list through a ref; the list keeps them as its own state and
 * draws the names that match. Typing can thus update the list without their common parent holding
 * the text. A press on a name goes back through the same handler.
 */
import { type Ref, type RefObject, useImperativeHandle, useLayoutEffect, useState } from "react";
import { Pressable, StyleSheet } from "react-native";
import { AppText } from "@/components/AppText";
import { Avatar } from "@/components/Avatar";
import { ScrollView } from "@/components/lists";
import { TOUCH_SIZE } from "@/components/metrics";
import type { Change } from "@/screens/chats/chat/useDraft";
import { useContacts } from "@/store/contacts";
import { useIdentity } from "@/store/identity";
import { useTheme } from "@/theme";
import { mentionQuery, mentionsFor, withMention } from "./mentions";
import { colorFromId } from "./sender";

interface Written {
  text: string;
  onChange: (change: Change) => void;
}

export interface MentionListHandle {
  /**
   * Null closes the list.
   */
  follow: (written: Written | null) => void;
}

interface MentionListProps {
  ref: Ref<MentionListHandle>;
  members: readonly string[];
}

/**
 * Over the field, while its text ends with the beginning of a member's name. Lies on the messages, and
 * scrolls in what the field leaves of them.
 */
export function MentionList({ ref, members }: MentionListProps) {
  const [written, follow] = useState<Written | null>(null);
  // The handle is the state setter itself, which React keeps the same, so it needs to be made only
  // once.
  useImperativeHandle(ref, () => ({ follow }), []);
  return written ? <Names members={members} {...written} /> : null;
}

/** Stands with the field, and tells the list what is written there. */
export function MentionSource({
  list,
  text,
  onChange,
}: Written & { list: RefObject<MentionListHandle | null> }) {
  // Without a dependency list this runs after every render of the source, so the list has the
  // newest handler too. Each run stores a new object there, so the list must not render the source
  // itself, or the two would go on without end.
  useLayoutEffect(() => {
    const { current } = list;
    // Right after "@" the query is an empty string, which still asks for names; only null means
    // that nobody is being named.
    current?.follow(mentionQuery(text) === null ? null : { text, onChange });
    return () => current?.follow(null);
  });
  return null;
}

function Names({ members, text, onChange }: Written & Pick<MentionListProps, "members">) {
  const { t } = useTheme();
  const contacts = useContacts((s) => s.contacts);
  const ownId = useIdentity((s) => s.identity?.orvelId ?? null);
  const query = mentionQuery(text);
  if (query === null) return null;
  // A member who is no contact gives undefined, and mentionsFor then goes by the ID.
  const contactOf = (id: string) => contacts.find(({ orvelId }) => orvelId === id);
  const found = mentionsFor(query, members, ownId, contactOf);
  if (found.length === 0) return null;
  // The row shows the name the reader knows, but a press writes publicName. It hands over a
  // function, so the name goes into the latest text and not into the one last drawn.
  return (
    <ScrollView style={[styles.list, { backgroundColor: t.surface, borderTopColor: t.divider }]}>
      {found.map(({ orvelId, name, publicName, contact }) => (
        <Pressable
          key={orvelId}
          role="button"
          onPress={() => onChange((latest) => withMention(latest, publicName))}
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
    </ScrollView>
  );
}

const styles = StyleSheet.create({
  list: {
    position: "absolute",
    left: 0,
    right: 0,
    bottom: 0,
    maxHeight: "100%",
    borderTopWidth: 1,
  },
  row: {
    flexDirection: "row",
    alignItems: "center",
    gap: 10,
    minHeight: TOUCH_SIZE,
    paddingHorizontal: 16,
  },
  name: { flex: 1 },
});
