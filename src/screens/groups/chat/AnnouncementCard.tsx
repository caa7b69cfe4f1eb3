/*
 * Draws a group post as a framed card: chips on top, the text below them, and a note at the end if
 * replies are off. The flags arrive already parsed, so the card only turns them into what is seen.
 * Head, chips and note share one ink, chosen for the bubble's context.
 */
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Icon } from "@/components/Icon";
import { BubbleText } from "@/screens/chats/bubble/BubbleText";
import { type BubbleContext, Frame, inkOf } from "@/screens/chats/bubble/Frame";
import { shortText } from "@/screens/chats/bubble/longText";
import type { GroupPostFlags } from "@/socket/bodyMarkers";
import { FONTS } from "@/theme";

interface AnnouncementCardProps {
  context: BubbleContext;
  post: GroupPostFlags;
  /**
   * Shown only for a post made as the group. GroupBubble leaves out the sender's line then, so
   * this name stands in its place.
   */
  groupName: string;
}

export function AnnouncementCard({ context, post, groupName }: AnnouncementCardProps) {
  const { t } = context;
  const { t: translate } = useTranslation();
  const ink = inkOf(context);
  // Takes a translation key, not a finished label.
  const chip = (key: string) => (
    <View style={[styles.chip, { borderColor: ink }]}>
      <AppText t={t} kind="caption" color={ink} style={styles.small}>
        {translate(key)}
      </AppText>
    </View>
  );
  // The frame's label gets a shortened text, while BubbleText is handed the whole of it.
  return (
    <Frame context={context} label={shortText(post.text)} style={styles.card}>
      <View style={styles.head}>
        <Icon name="Users" size={14} color={ink} />
        {post.asGroup ? (
          <AppText t={t} kind="strong" color={ink} numberOfLines={1} style={styles.shrink}>
            {groupName}
          </AppText>
        ) : null}
        {chip("groupPosts.announceChip")}
        {post.pinned ? chip("groupPosts.pinnedChip") : null}
      </View>
      <BubbleText context={context} body={post.text} style={styles.text} />
      {post.repliesOff ? (
        <AppText t={t} kind="caption" color={ink} style={styles.small}>
          {translate("groupPosts.readOnlyTag")}
        </AppText>
      ) : null}
    </Frame>
  );
}

/**
 * A long group name is cut to one line and the head may wrap, so the chips stay inside the card.
 */
const styles = StyleSheet.create({
  card: { minWidth: 220, gap: 8, padding: 14 },
  head: { flexDirection: "row", flexWrap: "wrap", alignItems: "center", gap: 6 },
  shrink: { flexShrink: 1 },
  chip: { borderWidth: 1, borderRadius: 8, paddingHorizontal: 6, paddingVertical: 1 },
  small: { fontSize: 10, lineHeight: 14 },
  text: { fontFamily: FONTS.regular, fontSize: 15, lineHeight: 20 },
});
