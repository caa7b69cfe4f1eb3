/*
 * Lists the subscribed channels with the waiting applications above them, or an introduction when
 * there are neither. Both views offer the same three ways on: discover, join by link and create.
 * Joining opens a dialog here, while the other two, and opening a channel, are left to the caller.
 * The lists come from the channel store, so the panel redraws when they change there.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { GhostButton } from "@/components/GhostButton";
import { FlatList, ScrollView } from "@/components/lists";
import { PrimaryButton } from "@/components/PrimaryButton";
import { useChannels } from "@/store/channels";
import { useTheme } from "@/theme";
import { ChannelRow, WaitingRows } from "./panel/ChannelRow";
import { ChannelsEmptyVisual } from "./panel/ChannelsEmptyVisual";
import { JoinDialog } from "./panel/JoinDialog";
import { useChannelUpdates } from "./panel/useChannelUpdates";

export interface ChannelsPanelProps {
  /**
   * Called for a tapped row, and also by the join dialog through `onJoined`.
   */
  onOpenChannel: (channelId: string) => void;
  onDiscover: () => void;
  onCreate: () => void;
}

/** The channels that the user follows or owns. */
export function ChannelsPanel({ onOpenChannel, onDiscover, onCreate }: ChannelsPanelProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const subscribed = useChannels((s) => s.subscribed);
  // One application is enough for the list view: with no channels it has no rows, but the
  // application stands in its header and the buttons in its footer.
  const applications = useChannels((s) => s.pendingApplications);
  // Held outside both views, so the dialog stays open if the first channel or application switches
  // the panel from one to the other. It is mounted only while this is true, so its own state
  // starts anew each time.
  const [isJoining, setJoining] = useState(false);
  useChannelUpdates();
  // Shared by both views, so a label and its action can't differ between them; only the order and
  // the look do.
  const buttons = {
    discover: { t, label: translate("channels.discoverBtn"), onPress: onDiscover },
    join: { t, label: translate("channels.joinLinkBtn"), onPress: () => setJoining(true) },
    create: { t, label: translate("channels.newChannelBtn"), onPress: onCreate },
  };
  return (
    <>
      {subscribed.length > 0 || applications.length > 0 ? (
        <FlatList
          data={subscribed}
          keyExtractor={({ channelId }) => channelId}
          renderItem={({ item }) => <ChannelRow t={t} channel={item} onOpen={onOpenChannel} />}
          ListHeaderComponent={<WaitingRows t={t} applications={applications} />}
          ListFooterComponent={
            <View style={styles.buttons}>
              <GhostButton {...buttons.discover} />
              <GhostButton {...buttons.join} />
              <GhostButton {...buttons.create} />
            </View>
          }
        />
      ) : (
        <ScrollView contentContainerStyle={styles.empty} alwaysBounceVertical={false}>
          <ChannelsEmptyVisual t={t} />
          <AppText t={t} kind="title" style={styles.centred}>
            {translate("channels.emptyTitle")}
          </AppText>
          <AppText t={t} color={t.textDim} style={styles.centred}>
            {translate("channels.emptyDesc")}
          </AppText>
          <PrimaryButton {...buttons.discover} />
          <GhostButton {...buttons.create} />
          <GhostButton {...buttons.join} />
        </ScrollView>
      )}
      {isJoining ? <JoinDialog onClose={() => setJoining(false)} onJoined={onOpenChannel} /> : null}
    </>
  );
}

const styles = StyleSheet.create({
  buttons: { gap: 10, padding: 16 },
  empty: {
    flexGrow: 1,
    alignItems: "center",
    justifyContent: "center",
    gap: 12,
    paddingHorizontal: 32,
    paddingVertical: 4, // a small phone shows all of it
  },
  centred: { textAlign: "center" },
});
