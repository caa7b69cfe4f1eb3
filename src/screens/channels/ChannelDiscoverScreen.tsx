/*
 * Lists the channels of the directory and opens the one that is pressed. The entries and the
 * loading flag live in the channel store, while the error of the last load is kept here. Loading
 * starts on mount and again on retry, through the same function. Entries already in the store stay
 * on the page during both.
 */
import { memo, useCallback, useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { ActivityIndicator, StyleSheet, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { AppText } from "@/components/AppText";
import { BackButton } from "@/components/BackButton";
import { FlatList } from "@/components/lists";
import { TopBar } from "@/components/TopBar";
import { type ChannelDirectoryEntry, useChannels } from "@/store/channels";
import { type ThemePalette, useTheme } from "@/theme";
import { messageOf } from "@/utils/messageOf";
import { ChannelAvatar } from "./ChannelAvatar";
import { ChannelLine } from "./ChannelLine";
import { LoadTrouble } from "./feed/LoadTrouble";
import { TYPE_KEYS } from "./TypeChoice";

interface ChannelDiscoverScreenProps {
  onBack: () => void;
  onOpenChannel: (channelId: string) => void;
}

/** The public channels of the home relay. */
export function ChannelDiscoverScreen({ onBack, onOpenChannel }: ChannelDiscoverScreenProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { bottom } = useSafeAreaInsets();
  const directory = useChannels((s) => s.directory);
  const loading = useChannels((s) => s.loadingDirectory);
  // Null as long as no load has failed, and again after one succeeds.
  const [trouble, setTrouble] = useState<string | null>(null);
  // Takes the action from the store when called and depends on nothing, so the function stays the
  // same and the effect below runs once per mount.
  const load = useCallback(() => {
    const { loadDirectory } = useChannels.getState();
    // The old trouble isn't cleared at the start. Its note thus stays in place during a retry,
    // with isRetrying set, and goes when the load succeeds.
    loadDirectory().then(
      () => setTrouble(null),
      (error: unknown) => setTrouble(messageOf(error)),
    );
  }, []);
  // load returns nothing, which lets it serve directly as an effect: React would take a returned
  // function for a cleanup.
  useEffect(load, [load]);
  // The spinner needs all three: loading, no entries and no trouble. If the first load fails, the
  // list appears with the trouble as its header and without the text for an empty directory, since
  // nothing is known about that yet. A retry from there keeps the list and doesn't go back to the
  // spinner.
  return (
    <View style={styles.page}>
      <TopBar
        t={t}
        title={translate("channels.discoverTitle")}
        left={<BackButton t={t} onPress={onBack} />}
      />
      <AppText t={t} kind="label" style={styles.subtitle}>
        {translate("channels.directorySubtitle")}
      </AppText>
      {loading && directory.length === 0 && trouble === null ? (
        <ActivityIndicator color={t.accent} style={styles.page} />
      ) : (
        <FlatList
          data={directory}
          keyExtractor={({ channelId }) => channelId}
          renderItem={({ item }) => <DiscoverRow t={t} channel={item} onOpen={onOpenChannel} />}
          ListHeaderComponent={
            trouble !== null ? (
              <LoadTrouble t={t} trouble={trouble} isRetrying={loading} onRetry={load} />
            ) : undefined
          }
          ListEmptyComponent={
            trouble !== null ? undefined : (
              <AppText t={t} color={t.textDim} style={styles.empty}>
                {translate("channels.directoryEmpty")}
              </AppText>
            )
          }
          contentContainerStyle={{ paddingBottom: bottom + 16 }}
        />
      )}
    </View>
  );
}

interface DiscoverRowProps {
  t: ThemePalette;
  channel: ChannelDirectoryEntry;
  onOpen: (channelId: string) => void;
}

/**
 * Rendered again when one of its props or the language changes. That is why the list passes
 * onOpenChannel as it is and the row adds its id itself; a new function per row would defeat the
 * memo.
 */
const DiscoverRow = memo(function DiscoverRow({ t, channel, onOpen }: DiscoverRowProps) {
  const { t: translate } = useTranslation();
  // The badge says "apply" for the type "approval" and "open" for the rest. An empty description
  // is replaced by the text for the channel's type, so the second line isn't blank.
  const { channelId, name, description, channelType } = channel;
  return (
    <ChannelLine
      t={t}
      name={name}
      picture={<ChannelAvatar t={t} channel={channel} size={42} />}
      trailing={
        <View style={[styles.badge, { borderColor: t.borderStrong }]}>
          <AppText t={t} kind="caption">
            {translate(channelType === "approval" ? "channels.apply" : "channels.open")}
          </AppText>
        </View>
      }
      onPress={() => onOpen(channelId)}
    >
      <AppText t={t} kind="secondary" numberOfLines={1}>
        {description || translate(TYPE_KEYS[channelType])}
      </AppText>
    </ChannelLine>
  );
});

/**
 * The page style also serves the spinner, which thereby fills the room below the subtitle.
 */
const styles = StyleSheet.create({
  page: { flex: 1 },
  subtitle: { paddingHorizontal: 20, paddingVertical: 10 },
  empty: { textAlign: "center", padding: 48 },
  badge: { borderWidth: 1, borderRadius: 10, paddingHorizontal: 8, paddingVertical: 3 },
});
