/*
 * Draws the rows for a list of groups: one for a group with its newest message, time and unread
 * count, and a plainer one for an invitation. The parent supplies group, preview and count, while
 * the sender's present name is read from the contacts store. A new nickname therefore redraws a
 * row although its props are unchanged. `groupPreviewLine` then turns name and message into the
 * line that is shown.
 */
import { memo } from "react";
import { useTranslation } from "react-i18next";
import { Pressable, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { GroupAvatar } from "@/components/GroupAvatar";
import { Icon } from "@/components/Icon";
import { longPress } from "@/components/longPress";
import { UnreadBadge } from "@/components/UnreadBadge";
import { timeOfDay } from "@/screens/chats/bubble/dayLabel";
import { useContacts } from "@/store/contacts";
import { hasNamesake } from "@/store/contacts/namesakes";
import type { ThemePalette } from "@/theme";
import type { Group } from "@/types/group";
import type { MessagePreview } from "@/types/message";
import { groupPreviewLine } from "./groupPreviewLine";

interface GroupRowProps {
  t: ThemePalette;
  group: Group;
  preview: MessagePreview | undefined;
  unread: number;
  onPress: () => void;
  onLongPress: () => void;
}

/**
 * Both functions are declared further down and can be used here because function declarations are
 * hoisted; as `const` arrows they would fail when the module loads.
 */
export const GroupRow = memo(Conversation, isSameRow);

/** The callbacks are made anew with each drawing of the list, and do the same for the same group. */
function isSameRow(a: GroupRowProps, b: GroupRowProps): boolean {
  // Compares by reference, so a group or preview that was changed in place would leave the row
  // stale; changes have to arrive as new objects. A prop added to the row must be added here too,
  // or its changes won't be drawn. When a redraw is skipped, the row goes on using its earlier
  // callbacks.
  return a.t === b.t && a.group === b.group && a.preview === b.preview && a.unread === b.unread;
}

function Conversation({ t, group, preview, unread, onPress, onLongPress }: GroupRowProps) {
  const { t: translate } = useTranslation();
  const members = translate("search.member", { count: group.members.length });
  const senderId = preview?.senderId;
  // Selects the name alone, so that a change to the contact's other fields leaves the selected
  // value equal. It is undefined without a preview, for a message without a sender ID and for an
  // unknown sender; the line then falls back on the name stored in the body.
  const senderName = useContacts((s) => (senderId ? s.get(senderId)?.name : undefined));
  // Read from all contacts because a change to somebody else can make this name ambiguous. If it
  // is, the line carries the ID as well, as in "Nora (ID): hello".
  const isAmbiguous = useContacts((s) => hasNamesake(s.contacts, senderId, senderName));
  return (
    <Pressable
      role="button"
      onPress={onPress}
      {...longPress(translate("home.chatOptions"), onLongPress)}
      android_ripple={{ color: t.surface2 }}
      style={({ pressed }) => [styles.row, pressed && { backgroundColor: t.surface }]}
    >
      <GroupAvatar t={t} group={group} size={44} />
      <View style={styles.texts}>
        <View style={styles.line}>
          <AppText t={t} kind="strong" numberOfLines={1} style={styles.grow}>
            {group.name}
          </AppText>
          {preview ? (
            <AppText t={t} kind="caption">
              {timeOfDay(preview.createdAt)}
            </AppText>
          ) : null}
        </View>
        <View style={styles.line}>
          <AppText
            t={t}
            kind="secondary"
            numberOfLines={1}
            color={unread > 0 ? t.text : t.textDim}
            style={styles.grow}
          >
            {groupPreviewLine(preview, senderName, isAmbiguous, translate)}
          </AppText>
          <UnreadBadge t={t} count={unread} />
        </View>
        <View style={styles.members}>
          <Icon name="Lock" size={10} color={t.textFaint} />
          <AppText t={t} kind="caption" color={t.textFaint} numberOfLines={1}>
            {`E2EE · ${members.toUpperCase()}`}
          </AppText>
        </View>
      </View>
    </Pressable>
  );
}

interface InvitationRowProps {
  t: ThemePalette;
  group: Group;
  onPress: () => void;
}

/**
 * Isn't wrapped in `memo`, so it is drawn again with its parent and uses the latest `onPress`.
 */
export function InvitationRow({ t, group, onPress }: InvitationRowProps) {
  const { t: translate } = useTranslation();
  return (
    <Pressable
      role="button"
      onPress={onPress}
      android_ripple={{ color: t.surface2 }}
      style={({ pressed }) => [styles.row, pressed && { backgroundColor: t.surface }]}
    >
      <GroupAvatar t={t} group={group} size={44} />
      <View style={styles.texts}>
        <AppText t={t} kind="strong" numberOfLines={1}>
          {group.name}
        </AppText>
        <AppText t={t} kind="secondary">
          {translate("groups.inviteSubtitle")}
        </AppText>
      </View>
      <View style={[styles.tag, { borderColor: t.accent }]}>
        <AppText t={t} kind="caption" color={t.accent}>
          {translate("groups.inviteBadge")}
        </AppText>
      </View>
    </Pressable>
  );
}

/**
 * `grow` gives the name and the preview line the width that time and badge leave over, so long
 * text is cut within its one line instead of pushing them out of the row.
 */
const styles = StyleSheet.create({
  row: {
    flexDirection: "row",
    alignItems: "center",
    gap: 12,
    minHeight: 80,
    paddingHorizontal: 16,
    paddingVertical: 8,
  },
  texts: { flex: 1, gap: 2 },
  line: { flexDirection: "row", alignItems: "center", gap: 8 },
  grow: { flex: 1 },
  members: { flexDirection: "row", alignItems: "center", gap: 4 },
  tag: { borderWidth: 1, borderRadius: 10, paddingHorizontal: 8, paddingVertical: 3 },
});
