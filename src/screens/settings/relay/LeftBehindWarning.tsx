/*
 * Warns which groups and channels a move to `target` would cost. The groups are worked out once,
 * when the warning appears, while the channels follow their store. Both go through `Names`, which
 * draws nothing for an empty list, so a move that costs nothing shows no warning.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { ScrollView } from "@/components/lists";
import type { RelayRef } from "@/net/relay";
import { useChannels } from "@/store/channels";
import { useContacts } from "@/store/contacts";
import { useGroups } from "@/store/groups";
import { useIdentity } from "@/store/identity";
import type { ThemePalette } from "@/theme";
import { groupsLeftBehind } from "./groupsLeftBehind";

interface LeftBehindWarningProps {
  t: ThemePalette;
  target: RelayRef | null;
}

/** What a move costs, before it is made. */
export function LeftBehindWarning({ t, target }: LeftBehindWarningProps) {
  const { t: translate } = useTranslation();
  // As it was asked: during the move people change their relay, too.
  const [groups] = useState(() => {
    // Read with `getState`, since this runs once and must not follow the stores. A changed
    // `target` isn't seen either: another target needs a new mount.
    const ownId = useIdentity.getState().identity?.orvelId ?? "";
    return groupsLeftBehind(useGroups.getState().groups, target, ownId, useContacts.getState().get);
  });
  // Not filtered by `target`: any subscribed channel counts as left behind.
  const channels = useChannels((s) => s.subscribed);
  return (
    <>
      <Names t={t} text={translate("relaySettings.groupsLeftBehind")} named={groups} />
      <Names t={t} text={translate("relaySettings.channelsLeftBehind")} named={channels} />
    </>
  );
}

interface NamesProps {
  t: ThemePalette;
  text: string;
  /**
   * Groups carry `id` and channels `channelId`; the union lets one list draw both, and whichever
   * is there becomes the key.
   */
  named: readonly ({ name: string } & ({ id: string } | { channelId: string }))[];
}

function Names({ t, text, named }: NamesProps) {
  if (named.length === 0) return null;
  return (
    <View style={styles.box}>
      <AppText t={t} color={t.danger}>
        {text}
      </AppText>
      <ScrollView nestedScrollEnabled style={styles.list}>
        {named.map((one) => (
          <AppText key={"id" in one ? one.id : one.channelId} t={t} kind="strong" numberOfLines={1}>
            {one.name}
          </AppText>
        ))}
      </ScrollView>
    </View>
  );
}

/**
 * Without growth a short list takes just the height of its names; a longer one stops at 120 and
 * scrolls inside the box.
 */
const styles = StyleSheet.create({
  box: { gap: 6 },
  list: { flexGrow: 0, maxHeight: 120 },
});
