/*
 * Draws one search result as a pressable row, in one of four layouts picked by the result's kind.
 * Persons go to the shared PersonRow, while groups, messages and files are built on Line, which
 * sets a leading picture beside a column of texts. The row is memoized with a comparison of its
 * own, so that a list drawn again with every key can skip rows that would look the same. A press
 * hands the whole result back to the caller, who decides where it leads.
 */
import { memo, type ReactNode } from "react";
import { useTranslation } from "react-i18next";
import { Pressable, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Avatar } from "@/components/Avatar";
import { Icon } from "@/components/Icon";
import { PersonRow } from "@/components/PersonRow";
import { FONTS, type ThemePalette } from "@/theme";
import type { Group } from "@/types/group";
import { foundTime } from "./foundTime";
import { excerptOf, type FoundMessage, type SearchResult } from "./results";

/**
 * Side of the leading picture, shared by avatars and icon squares, so that the texts of group,
 * message and file rows start at the same edge.
 */
const LEADING = 36;

interface ResultRowProps {
  t: ThemePalette;
  result: SearchResult;
  query: string;
  onPress: (result: SearchResult) => void;
}

/** People are found anew with every key, but most of them are the same as before. */
function isSameRow(a: ResultRowProps, b: ResultRowProps): boolean {
  if (a.t !== b.t) return false;
  // findNames wraps each contact in a new object with every key, so two results would never be
  // equal by identity; the contact inside is what stays. The query doesn't count here, as
  // PersonRow isn't given it.
  if (a.result.kind === "person" && b.result.kind === "person") {
    return a.result.contact === b.result.contact;
  }
  // The query counts because it decides which part of a message is marked. Hits stay while the
  // user types on, so the same result can come with "boa" and then "boat", and must be drawn
  // again.
  return a.result === b.result && a.query === b.query;
}

/** The callback is made anew with each drawing of the list, and does the same for the same result. */
export const ResultRow = memo(function ResultRow({ t, result, query, onPress }: ResultRowProps) {
  const open = () => onPress(result);
  switch (result.kind) {
    case "person":
      return <PersonRow t={t} contact={result.contact} avatarSize={LEADING} onPress={open} />;
    case "group":
      return <GroupRow t={t} group={result.group} onPress={open} />;
    case "message":
      return <MessageRow t={t} found={result} query={query} onPress={open} />;
    case "file":
      return <FileRow t={t} found={result} onPress={open} />;
  }
}, isSameRow);

interface LineProps {
  t: ThemePalette;
  leading: ReactNode;
  isTall?: boolean;
  onPress: () => void;
  children: ReactNode;
}

/**
 * The text column takes the width left beside the picture, so long texts are shortened or wrapped
 * there. With isTall the picture stands at the top instead of the middle.
 */
const Line = ({ t, leading, isTall = false, onPress, children }: LineProps) => (
  <Pressable
    role="button"
    onPress={onPress}
    android_ripple={{ color: t.surface2 }}
    style={({ pressed }) => [
      styles.line,
      isTall && styles.tall,
      pressed && { backgroundColor: t.surface2 },
    ]}
  >
    {leading}
    <View style={styles.texts}>{children}</View>
  </Pressable>
);

interface GroupRowProps {
  t: ThemePalette;
  group: Group;
  onPress: () => void;
}

function GroupRow({ t, group, onPress }: GroupRowProps) {
  const { t: translate } = useTranslation();
  const count = group.members.length;
  // Later styles win: the radius of 12 replaces the 8 that file rows keep.
  const square = [styles.square, styles.rounder, { backgroundColor: t.surface2 }];
  return (
    <Line
      t={t}
      onPress={onPress}
      leading={
        <View style={square}>
          <Icon name="Users" size={18} color={t.accent} />
        </View>
      }
    >
      <AppText t={t} kind="strong" numberOfLines={1}>
        {group.name}
      </AppText>
      <AppText t={t} kind="secondary">
        {`${translate("search.member", { count })} · ${translate("search.mlsEncrypted")}`}
      </AppText>
    </Line>
  );
}

interface FoundProps {
  t: ThemePalette;
  found: FoundMessage;
  onPress: () => void;
}

function MessageRow({ t, found, query, onPress }: FoundProps & { query: string }) {
  const { chat, message, text } = found;
  // "Shall we rent the boat?" searched for "boat" gives "Shall we rent the ", "boat" and "?".
  // Without a match the middle part is empty and nothing is marked. All three stand in one text
  // element, so the limit of two lines holds for them together.
  const { before, match, after } = excerptOf(text, query);
  return (
    <Line
      t={t}
      isTall
      onPress={onPress}
      leading={
        <Avatar
          t={t}
          size={LEADING}
          photoUri={chat.avatarImage}
          name={chat.name}
          color={chat.color}
          seed={chat.seed}
        />
      }
    >
      <View style={styles.head}>
        <AppText t={t} kind="strong" numberOfLines={1} style={styles.name}>
          {chat.name}
        </AppText>
        <AppText t={t} kind="caption">
          {foundTime(message.createdAt)}
        </AppText>
      </View>
      <AppText t={t} kind="secondary" numberOfLines={2}>
        {before}
        {match ? (
          <AppText t={t} kind="secondary" color={t.accent} style={styles.match}>
            {match}
          </AppText>
        ) : null}
        {after}
      </AppText>
    </Line>
  );
}

/**
 * Takes no query, since no match is marked in the file's name.
 */
function FileRow({ t, found, onPress }: FoundProps) {
  const { t: translate } = useTranslation();
  const { chat, message, text } = found;
  const details = {
    size: "—",
    from: message.direction === "out" ? translate("search.fromYou") : chat.name,
    time: foundTime(message.createdAt),
    chat: chat.name,
  };
  return (
    <Line
      t={t}
      isTall
      onPress={onPress}
      leading={
        <View style={[styles.square, { backgroundColor: t.surface2 }]}>
          <Icon name="PaperClip" size={18} color={t.warn} />
        </View>
      }
    >
      <AppText t={t} kind="mono" numberOfLines={1}>
        {text}
      </AppText>
      <AppText t={t} kind="secondary">
        {translate("search.fileFromIn", details)}
      </AppText>
    </Line>
  );
}

/**
 * The name's flex pushes the time to the far edge and lets a long name give way to it.
 */
const styles = StyleSheet.create({
  line: {
    flexDirection: "row",
    alignItems: "center",
    gap: 12,
    minHeight: 64,
    paddingHorizontal: 16,
  },
  tall: { alignItems: "flex-start", paddingVertical: 10 },
  texts: { flex: 1, gap: 1 },
  square: {
    width: LEADING,
    height: LEADING,
    borderRadius: 8,
    alignItems: "center",
    justifyContent: "center",
  },
  rounder: { borderRadius: 12 },
  head: { flexDirection: "row", alignItems: "baseline", gap: 10 },
  name: { flex: 1 },
  match: { fontFamily: FONTS.semiBold },
});
