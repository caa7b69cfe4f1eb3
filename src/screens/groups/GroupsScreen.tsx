/*
 * Draws the tab where groups and channels lie on two pages, or the form for a new group in place
 * of the whole tab. The groups come from the groups store, which is loaded once on mount, and an
 * empty list gives way to a page that offers to create or join. Rows take their previews and
 * unread counts from the messages store. Opening a chat, joining by a link and changing tabs are
 * handed to the caller, while the creating, joining and segment states live here.
 */
import { useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { ConstellationVisual } from "@/components/ConstellationVisual";
import { GhostButton } from "@/components/GhostButton";
import { IconButton } from "@/components/IconButton";
import { FlatList, ScrollView } from "@/components/lists";
import { PrimaryButton } from "@/components/PrimaryButton";
import { useShown } from "@/components/shown";
import { TabBar, type TabId } from "@/components/TabBar";
import { TopBar } from "@/components/TopBar";
import { TwoPages } from "@/components/TwoPages";
import type { ParsedGroupInvite } from "@/net/inviteLinks";
import { ChannelsPanel, type ChannelsPanelProps } from "@/screens/channels/ChannelsPanel";
import { useGroups } from "@/store/groups";
import { useMessages } from "@/store/messages";
import { type ThemePalette, useTheme } from "@/theme";
import type { Group } from "@/types/group";
import { CreateGroupForm } from "./CreateGroupForm";
import { GroupRow, InvitationRow } from "./list/GroupRow";
import { JoinSheet } from "./list/JoinSheet";
import { useGroupMenus } from "./list/useGroupMenus";

interface GroupsScreenProps {
  onTab: (tab: TabId) => void;
  onOpenGroupChat: (group: Group) => void;
  onJoinByLink: (invite: ParsedGroupInvite) => void;
  onCreateProfile?: () => void;
  /** For the page beside the groups. */
  channels: ChannelsPanelProps;
  /**
   * Read on the first render alone: a later change of this prop does not move the page.
   */
  initialSeg?: GroupsSegment;
  onSegChange: (segment: GroupsSegment) => void;
}

export type GroupsSegment = "groups" | "channels";

/** The second tab. */
export function GroupsScreen(props: GroupsScreenProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  // Selecting just the list keeps other changes in the groups store from redrawing the screen.
  const groups = useGroups((s) => s.groups);
  const [isCreating, setCreating] = useState(false);
  const [isJoining, setJoining] = useState(false);
  const [segment, setSegment] = useState<GroupsSegment>(props.initialSeg ?? "groups");
  // The page moves by local state, and the caller is told of the same step, so both must stay
  // together here.
  const select = (next: GroupsSegment) => {
    setSegment(next);
    props.onSegChange(next);
  };
  // The void matters: React takes whatever an effect returns as its cleanup, and a promise is not
  // a function. A failed load is swallowed, and the screen goes on showing the groups the store
  // already holds.
  useEffect(
    () =>
      void useGroups
        .getState()
        .hydrate()
        .catch(() => {}),
    [],
  );

  // This return has to stay below the hooks, since React needs the same hooks in the same order on
  // every render. The form replaces the pages entirely, but the chosen segment is kept in this
  // component and is still there when the form closes.
  if (isCreating) return <CreateGroupForm onClose={() => setCreating(false)} />;
  return (
    <View style={styles.page}>
      <TopBar
        t={t}
        big
        title={translate(segment === "groups" ? "groups.title" : "channels.title")}
        right={
          segment === "groups" ? (
            <IconButton
              t={t}
              icon="Plus"
              label={translate("groups.newGroup")}
              color={t.accent}
              onPress={() => setCreating(true)}
            />
          ) : null
        }
      />
      <TwoPages
        t={t}
        current={segment}
        onChange={select}
        pages={[
          {
            id: "groups",
            label: translate("channels.segGroups"),
            content:
              groups.length > 0 ? (
                <GroupList
                  t={t}
                  groups={groups}
                  onOpen={props.onOpenGroupChat}
                  onJoin={() => setJoining(true)}
                />
              ) : (
                <NoGroups
                  t={t}
                  onCreate={() => setCreating(true)}
                  onJoin={() => setJoining(true)}
                />
              ),
          },
          {
            id: "channels",
            label: translate("channels.segChannels"),
            content: <ChannelsPanel {...props.channels} />,
          },
        ]}
      />
      <TabBar
        t={t}
        current="groups"
        onChange={props.onTab}
        onCreateProfile={props.onCreateProfile}
      />
      <JoinSheet
        visible={isJoining}
        onClose={() => setJoining(false)}
        onInvite={(invite) => {
          // The sheet is told to close before the invite goes to the caller, so it is not left
          // open over whatever the caller shows next.
          setJoining(false);
          props.onJoinByLink(invite);
        }}
      />
    </View>
  );
}

interface GroupListProps {
  t: ThemePalette;
  groups: readonly Group[];
  /**
   * Called for groups already joined. A tap on a pending one goes to openInvitation instead.
   */
  onOpen: (group: Group) => void;
  onJoin: () => void;
}

/**
 * Shows invitations and joined groups in one list, with the menus for both drawn beside it. A
 * group without messages has no preview and counts as 0 unread. The link button is the list's
 * footer, so it scrolls along with the rows.
 */
function GroupList({ t, groups, onOpen, onJoin }: GroupListProps) {
  const { t: translate } = useTranslation();
  // Both reads go through useShown so that a message arriving while the list is covered draws no
  // row. A plain useMessages here would redraw behind the cover, which the screen's test forbids.
  const previews = useShown(useMessages, (s) => s.previews);
  const unreadCounts = useShown(useMessages, (s) => s.unreadCounts);
  const { menu, openGroup, openInvitation } = useGroupMenus();
  // Invitations go first and each part keeps the store's order: from A, B (pending), C the list
  // becomes B, A, C. The heading is the header of the whole list, so it stands right above the
  // invitations and is left out when there are none.
  const invitations = groups.filter(({ pending }) => pending);
  return (
    <>
      <FlatList
        data={[...invitations, ...groups.filter(({ pending }) => !pending)]}
        keyExtractor={({ id }) => id}
        ListHeaderComponent={
          invitations.length > 0 ? (
            <AppText t={t} kind="label" role="heading" style={styles.heading}>
              {translate("groups.invitesSection").toUpperCase()}
            </AppText>
          ) : undefined
        }
        renderItem={({ item: group }) =>
          group.pending ? (
            <InvitationRow t={t} group={group} onPress={() => openInvitation(group)} />
          ) : (
            <GroupRow
              t={t}
              group={group}
              preview={previews[group.id]}
              unread={unreadCounts[group.id] ?? 0}
              onPress={() => onOpen(group)}
              onLongPress={() => openGroup(group)}
            />
          )
        }
        ListFooterComponent={
          <GhostButton
            t={t}
            label={translate("groups.joinByLink")}
            onPress={onJoin}
            style={styles.join}
          />
        }
        style={styles.page}
      />
      {menu}
    </>
  );
}

interface NoGroupsProps {
  t: ThemePalette;
  onCreate: () => void;
  onJoin: () => void;
}

/**
 * Stands in for the list when the store has no groups at all. A single pending invitation is
 * enough to bring the list back, because the screen tests the length of all groups.
 */
function NoGroups({ t, onCreate, onJoin }: NoGroupsProps) {
  const { t: translate } = useTranslation();
  return (
    <ScrollView contentContainerStyle={styles.empty} alwaysBounceVertical={false}>
      <ConstellationVisual t={t} />
      <AppText t={t} kind="title" style={styles.centred}>
        {translate("groups.emptyTitle")}
      </AppText>
      <AppText t={t} color={t.textDim} style={styles.centred}>
        {translate("groups.emptyPersonalDesc")}
      </AppText>
      <PrimaryButton t={t} label={translate("groups.createGroup")} onPress={onCreate} />
      <GhostButton t={t} label={translate("groups.joinByLink")} onPress={onJoin} />
    </ScrollView>
  );
}

/**
 * In the empty page flexGrow lets the content fill a tall screen and be centred there, yet still
 * grow past a short one and scroll. A fixed flex of 1 on that container would hold it to the
 * screen's height.
 */
const styles = StyleSheet.create({
  join: { margin: 20 },
  page: { flex: 1 },
  heading: { paddingHorizontal: 16, paddingTop: 12, paddingBottom: 4 },
  empty: {
    flexGrow: 1,
    alignItems: "center",
    justifyContent: "center",
    gap: 14,
    paddingHorizontal: 32,
    paddingVertical: 8, // a small phone shows all of it
  },
  centred: { textAlign: "center" },
});
