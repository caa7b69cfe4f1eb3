/*
 * Names people whose posts in a channel the reader can't read, and lets them be added as contacts.
 * The hook makes a bounded list from the channel's strangers, leaving out the banned and blocked;
 * the component gets such a list as a prop, shows its first few entries and the rest on demand.
 * Adding somebody loads the feed again, and the hook works its list out anew whenever strangers,
 * bans or contacts change.
 */
import { useMemo, useState } from "react";
import { useTranslation } from "react-i18next";
import { ActivityIndicator, Pressable, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Avatar } from "@/components/Avatar";
import { addById } from "@/screens/contacts/adding";
import { strangersIn, useChannels } from "@/store/channels";
import { useContacts } from "@/store/contacts";
import { useIdentity } from "@/store/identity";
import type { ThemePalette } from "@/theme";
import { orTell } from "../alerts";

/** Any member can invent some: among posts they take little room. */
const SHOWN_AMONG_POSTS = 1;
const SHOWN_ALONE = 3;
/** Of the first and of the newest, so many each. */
const MAX_OFFERED = 25;
/**
 * One shared array: a new `[]` at each render would count as a change and make useMemo work every
 * time.
 */
const NO_ONE: readonly string[] = [];

/**
 * Orvel IDs: those who wrote first, mostly with the owner in front, then those who wrote last. Who is
 * blocked or banned is silent, and isn't missed.
 */
export function useHiddenAuthors(channelId: string): readonly string[] {
  const strangers = useChannels(strangersIn(channelId));
  const banned = useChannels((s) => s.banned[channelId]) ?? NO_ONE;
  const contacts = useContacts((s) => s.contacts);
  return useMemo(() => {
    const blocked = contacts.filter((contact) => contact.blocked).map(({ orvelId }) => orvelId);
    const silent = new Set([...banned, ...blocked]);
    const authors = strangers.filter((orvelId) => !silent.has(orvelId));
    // Silent people are filtered out before this, so they take up no places. Of 60 authors the
    // first 25 and the last 25 stay and the ten between drop out; of 30 all stay. The two parts
    // can't overlap, as the second is cut from what the first left.
    const [first, others] = [authors.slice(0, MAX_OFFERED), authors.slice(MAX_OFFERED)];
    return [...first, ...others.slice(-MAX_OFFERED)];
  }, [strangers, banned, contacts]);
}

interface HiddenAuthorsProps {
  t: ThemePalette;
  channelId: string;
  /** The reader owns the channel, or sees posts by somebody else: the owner is hardly among these. */
  knowsSomebody: boolean;
  authors: readonly string[];
}

/** Whose posts can't be read until they are contacts. They learn who has added them. */
export function HiddenAuthors({ t, channelId, knowsSomebody, authors }: HiddenAuthorsProps) {
  const { t: translate } = useTranslation();
  const [isWhole, setWhole] = useState(false);
  // The ID being added, or null. It puts the spinner in that row and marks the other buttons as
  // disabled.
  const [adding, setAdding] = useState<string | null>(null);
  const add = async (orvelId: string) => {
    const { identity } = useIdentity.getState();
    // Lets one addition run at a time: a tap on another row is ignored until the first has ended,
    // and so is any tap without an identity.
    if (adding || !identity) return;
    setAdding(orvelId);
    // The order matters: posts become readable through the contact, so the feed is loaded after it
    // was added. If adding throws, the feed isn't loaded.
    await orTell("common.error", async () => {
      await addById(orvelId, "");
      await useChannels.getState().loadFeed(channelId, identity);
    });
    setAdding(null);
  };
  if (authors.length === 0) return null;
  // With 12 authors, one row is shown and 11 are offered as more if the reader knows somebody,
  // otherwise three and 9.
  const shown = isWhole
    ? authors
    : authors.slice(0, knowsSomebody ? SHOWN_AMONG_POSTS : SHOWN_ALONE);
  return (
    <View style={[styles.box, { backgroundColor: t.surface, borderColor: t.border }]}>
      <AppText t={t} kind="secondary">
        {translate("channels.postsHidden")}
        {knowsSomebody ? null : ` ${translate("channels.ownerFirst")}`}
      </AppText>
      {shown.map((orvelId) => (
        <View key={orvelId} style={styles.row}>
          <Avatar t={t} seed={orvelId} size={34} />
          <AppText t={t} kind="mono" style={styles.id}>
            {orvelId}
          </AppText>
          {adding === orvelId ? (
            <ActivityIndicator color={t.accent} style={styles.button} />
          ) : (
            <Pressable
              role="button"
              aria-label={`${translate("channels.addAuthor")} ${orvelId}`}
              aria-disabled={adding !== null}
              onPress={() => void add(orvelId)}
              style={styles.button}
            >
              <AppText t={t} kind="strong" color={t.accent}>
                {translate("channels.addAuthor")}
              </AppText>
            </Pressable>
          )}
        </View>
      ))}
      {shown.length < authors.length ? (
        <Pressable role="button" onPress={() => setWhole(true)} style={styles.button}>
          <AppText t={t} kind="strong" color={t.accent}>
            {translate("channels.moreAuthors", { number: authors.length - shown.length })}
          </AppText>
        </Pressable>
      ) : null}
    </View>
  );
}

const styles = StyleSheet.create({
  box: { gap: 4, borderWidth: 1, borderRadius: 14, padding: 14, paddingBottom: 4 },
  row: {
    flexDirection: "row",
    flexWrap: "wrap",
    alignItems: "center",
    columnGap: 10,
    minHeight: 48,
  },
  id: { flexGrow: 1 },
  button: { minHeight: 48, justifyContent: "center" },
});
