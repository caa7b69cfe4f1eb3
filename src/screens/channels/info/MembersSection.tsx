/*
 * Shows who has posted in a channel, with a ban button beside everybody but the user, then a field
 * for banning by ID, then those already banned. Members are worked out from the feed, the ban list
 * and the contacts, so a change in any of these redraws the list. Both ways to ban meet in one
 * confirmation, and only one ban runs at a time.
 */
import { useMemo, useState } from "react";
import { useTranslation } from "react-i18next";
import { ActivityIndicator, Pressable, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Avatar } from "@/components/Avatar";
import { Section } from "@/components/Section";
import { themedAlert } from "@/components/themedAlert";
import { useChannels } from "@/store/channels";
import { useContacts } from "@/store/contacts";
import { useIdentity } from "@/store/identity";
import { useTheme } from "@/theme";
import type { FeedPost } from "@/types/feed";
import { orTell } from "../alerts";
import { BanById } from "./BanById";
import { type ChannelMember, membersOf } from "./members";

/**
 * Shared constants instead of a new [] on each render: a new array would count as a changed
 * dependency and make useMemo work out the members again every time.
 */
const NO_POSTS: readonly FeedPost[] = [];
const NO_ONE: readonly string[] = [];

export function MembersSection({ channelId }: { channelId: string }) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const feed = useChannels((s) => s.feeds[channelId]) ?? NO_POSTS;
  const banned = useChannels((s) => s.banned[channelId]) ?? NO_ONE;
  const contacts = useContacts((s) => s.contacts);
  const ownId = useIdentity((s) => s.identity?.orvelId);
  // The ID whose ban is under way. It puts the spinner on that person's row and also makes the
  // field's button busy, even where the banned person has no row.
  const [banning, setBanning] = useState<string | null>(null);
  const members = useMemo(
    () => membersOf(feed, banned, contacts, ownId),
    [feed, banned, contacts, ownId],
  );

  const ban = async (orvelId: string) => {
    setBanning(orvelId);
    const { banMember } = useChannels.getState();
    // The result isn't needed here. A success shows through the store's ban list, which moves the
    // person from the members to the banned rows; a failure is told by orTell.
    await orTell("common.error", () => banMember(channelId, orvelId));
    setBanning(null);
  };
  // Needs just an ID and a name, as somebody banned by ID may not be among the members and so has
  // no full entry.
  const askToBan = ({ orvelId, name }: Omit<ChannelMember, "isOwn">) => {
    if (banning) return;
    themedAlert(translate("channelInfo.banTitle"), translate("channelInfo.banDesc", { name }), [
      { text: translate("common.cancel"), style: "cancel" },
      {
        text: translate("channelInfo.banConfirm"),
        style: "destructive",
        // The ID is the one the question was asked about, whatever has been typed or redrawn
        // since.
        onPress: () => void ban(orvelId),
      },
    ]);
  };

  // Banned people are not counted, since membersOf leaves them out. If the user and two others
  // have posted and one of those is banned, the label ends in "· 2".
  const count = members.length > 0 ? ` · ${members.length}` : "";
  return (
    <Section t={t} label={translate("channelInfo.membersSection") + count}>
      {members.length === 0 ? (
        <AppText t={t} color={t.textDim} style={styles.empty}>
          {translate("channelInfo.noMembersYet")}
        </AppText>
      ) : null}
      {members.map((member) => (
        <View key={member.orvelId} style={styles.row}>
          <Avatar t={t} size={34} seed={member.orvelId} />
          <View style={styles.texts}>
            {member.isOwn || member.name !== member.orvelId ? (
              <AppText t={t} kind="strong" numberOfLines={1}>
                {member.isOwn ? translate("channelInfo.you") : member.name}
              </AppText>
            ) : null}
            <AppText t={t} kind="mono" color={t.textDim}>
              {member.orvelId}
            </AppText>
          </View>
          {member.isOwn ? null : banning === member.orvelId ? (
            <ActivityIndicator color={t.danger} />
          ) : (
            <Pressable
              role="button"
              aria-label={translate("channelInfo.banMember")}
              onPress={() => askToBan(member)}
              style={styles.button}
            >
              <AppText t={t} kind="strong" color={t.danger}>
                {translate("channelInfo.banConfirm")}
              </AppText>
            </Pressable>
          )}
        </View>
      ))}
      <BanById
        key={banned.length} // empty again
        t={t}
        busy={banning !== null}
        canBan={(orvelId) => orvelId !== ownId && !banned.includes(orvelId)}
        onBan={(orvelId) => {
          // Somebody who isn't a contact is named by the ID in the question, as in the members
          // list.
          const name = contacts.find((one) => one.orvelId === orvelId)?.name ?? orvelId;
          askToBan({ orvelId, name });
        }}
      />
      {banned.map((orvelId) => (
        <View key={orvelId} style={[styles.row, styles.banned]}>
          <Avatar t={t} size={34} seed={orvelId} />
          <AppText t={t} kind="mono" style={styles.texts}>
            {orvelId}
          </AppText>
          <AppText t={t} kind="label">
            {translate("channelInfo.bannedBadge")}
          </AppText>
        </View>
      ))}
    </Section>
  );
}

const styles = StyleSheet.create({
  empty: { padding: 16 },
  row: {
    flexDirection: "row",
    alignItems: "center",
    gap: 12,
    minHeight: 60,
    paddingHorizontal: 16,
    paddingVertical: 6,
  },
  banned: { opacity: 0.6 },
  texts: { flex: 1 },
  button: { minHeight: 48, justifyContent: "center", paddingHorizontal: 8 },
});
