/*
 * Fills the shared chat bar for a group with its avatar, its name, a line on encryption and member
 * count, and the buttons. Search, back and the press on the title are passed on to ChatBar, so
 * nothing is kept here. Which buttons appear follows from the props: a poll needs its callback, a
 * call needs a group that is neither removed nor pending.
 */
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { GroupAvatar } from "@/components/GroupAvatar";
import { Icon } from "@/components/Icon";
import { IconButton } from "@/components/IconButton";
import { placeGroupCall } from "@/screens/calls/group/placeGroupCall";
import { ChatBar } from "@/screens/chats/chat/ChatBar";
import type { ChatSearch } from "@/screens/chats/chat/useChatSearch";
import { useTheme } from "@/theme";
import type { Group } from "@/types/group";

interface GroupChatHeaderProps {
  group: Group;
  search: ChatSearch;
  onBack: () => void;
  onGroupDetail: () => void;
  /** Missing where the member may not write. */
  onPoll?: () => void;
}

export function GroupChatHeader(props: GroupChatHeaderProps) {
  const { group, search, onBack, onGroupDetail, onPoll } = props;
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  // The count also lets i18next pick the singular or plural form.
  const members = translate("search.member", { count: group.members.length });
  // The group's two flags hide only the phone button. Whether a poll may be started is the
  // caller's decision, made by passing onPoll or not.
  return (
    <ChatBar
      search={search}
      onBack={onBack}
      onTitle={onGroupDetail}
      buttons={
        <>
          {onPoll ? (
            <IconButton t={t} icon="Poll" label={translate("poll.title")} onPress={onPoll} />
          ) : null}
          {group.removed || group.pending ? null : (
            <IconButton
              t={t}
              icon="Phone"
              label={translate("groupCall.startCall")}
              onPress={() => void placeGroupCall(group)}
            />
          )}
        </>
      }
      avatar={<GroupAvatar t={t} group={group} size={36} />}
      name={
        <AppText t={t} kind="strong" role="heading" aria-live="polite" numberOfLines={1}>
          {group.name}
        </AppText>
      }
      about={
        <View style={styles.line}>
          <Icon name="Lock" size={11} color={t.accent} />
          <AppText t={t} kind="caption" color={t.accent} numberOfLines={2} style={styles.about}>
            {`E2EE · ${members.toUpperCase()}`}
          </AppText>
        </View>
      }
    />
  );
}

/**
 * The text may take two lines, and shrinking keeps it beside the lock instead of running out of
 * the bar.
 */
const styles = StyleSheet.create({
  line: { flexDirection: "row", alignItems: "center", gap: 4 },
  about: { flexShrink: 1, fontSize: 11, letterSpacing: -0.2 }, // or small phones cut it
});
