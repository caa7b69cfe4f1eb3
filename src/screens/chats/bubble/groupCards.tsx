import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Icon } from "@/components/Icon";
import { useContacts } from "@/store/contacts";
import { timeOfDay } from "./dayLabel";
import { type BubbleContext, shapeOf } from "./Frame";

/** A group that this phone doesn't know: its invitation was declined, or the group has gone. */
export function GroupInviteBubble({ context }: { context: BubbleContext }) {
  const { t: translate } = useTranslation();
  return (
    <GroupCard
      context={context}
      title={translate("chat.groupInviteLabel")}
      text={translate("chat.groupInviteGone")}
    />
  );
}

export function JoinRequestBubble({ context, group }: { context: BubbleContext; group: string }) {
  const { ground: t, m, me } = context;
  const { t: translate } = useTranslation();
  const name = useContacts((s) => s.get(m.chatId)?.name) ?? m.chatId;
  if (me) {
    return (
      <View testID="message" style={[styles.pill, { borderColor: t.border }]}>
        <Icon name="Users" size={14} color={t.textDim} />
        <AppText t={t} kind="secondary" style={styles.shrink}>
          {translate("chat.joinRequestSentCard", { group })}
        </AppText>
        <AppText t={t} kind="caption" style={styles.time}>
          {timeOfDay(m.createdAt)}
        </AppText>
      </View>
    );
  }
  return (
    <GroupCard
      context={context}
      title={translate("chat.joinRequestLabel")}
      text={translate("chat.joinRequestIncoming", { name, group })}
      note={translate("chat.joinRequestUnknownGroup")}
    />
  );
}

interface GroupCardProps {
  context: BubbleContext;
  title: string;
  text: string;
  note?: string;
}

/** Always on the left, whoever wrote it. */
function GroupCard({ context: { t, m }, title, text, note }: GroupCardProps) {
  const ink = t.bubbleInText;
  return (
    <View testID="message" style={[styles.card, shapeOf({ t, me: false })]}>
      <View style={styles.title}>
        <Icon name="Users" size={16} color={t.accent} />
        <AppText t={t} kind="label" color={t.accent} style={styles.capitals}>
          {title}
        </AppText>
      </View>
      <AppText t={t} kind="secondary" color={ink}>
        {text}
      </AppText>
      {note ? (
        <AppText t={t} kind="caption">
          {note}
        </AppText>
      ) : null}
      <AppText t={t} kind="caption">
        {timeOfDay(m.createdAt)}
      </AppText>
    </View>
  );
}

const styles = StyleSheet.create({
  card: { alignSelf: "flex-start", width: 260, gap: 6, padding: 12 },
  title: { flexDirection: "row", alignItems: "center", gap: 8 },
  capitals: { textTransform: "uppercase" },
  pill: {
    flexDirection: "row",
    alignSelf: "center",
    alignItems: "center",
    gap: 8,
    maxWidth: "90%",
    paddingHorizontal: 14,
    paddingVertical: 7,
    borderWidth: 1,
    borderRadius: 18,
  },
  shrink: { flexShrink: 1 },
  time: { flexShrink: 0 },
});
