/*
 * Lays out the form for one post: its author, the text with attachments, the time, the switches
 * and the two ways to save. The values live in work: the controls read them from there and write
 * them back through work.change or work.setAsGroup, which brings the next draw. The only state
 * kept here is whether the date picker is open. Saving goes through work.save, and onSaved gives
 * control back to the caller.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { Pressable, StyleSheet, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { AppText } from "@/components/AppText";
import { Avatar } from "@/components/Avatar";
import { Card } from "@/components/Card";
import { FieldLabel } from "@/components/FieldLabel";
import { GhostButton } from "@/components/GhostButton";
import { Icon } from "@/components/Icon";
import { ScrollView } from "@/components/lists";
import { Section } from "@/components/Section";
import { SendButton } from "@/components/SendButton";
import { TextField } from "@/components/TextField";
import { Toggle } from "@/components/Toggle";
import { SchedulePicker } from "@/screens/chats/schedule/SchedulePicker";
import { useIdentity } from "@/store/identity";
import { type ThemePalette, useTheme } from "@/theme";
import type { Group } from "@/types/group";
import { Attachments } from "./Attachments";
import { Choices } from "./Choices";
import { formatCountdown, formatWhenBig, formatWhenSub, offersToday } from "./postTimes";
import type { PostWork } from "./usePostDraft";

interface ComposePageProps {
  group: Group;
  work: PostWork;
  /**
   * Called after a post was saved, be it scheduled or as a draft.
   */
  onSaved: () => void;
}

/** Where a post is written. */
export function ComposePage({ group, work, onSaved }: ComposePageProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  // Added to the page's padding, so the note at the end can be scrolled clear of the bottom edge:
  // an inset of 34 gives 50.
  const { bottom } = useSafeAreaInsets();
  const { draft, asGroup, isSaving } = work;
  // Given to the translation twice, as n and as count; count is the name by which i18next picks
  // the plural form.
  const count = group.members.length;
  // Both buttons end here, each with its own status. When work.save doesn't report success,
  // onSaved isn't called and the page stays as it is.
  const save = async (status: "pending" | "draft") => {
    if (await work.save(status)) onSaved();
  };
  // Editing comes before repeating: a weekly post that is being edited gets "updatePost", not
  // "scheduleRecurring". This is still a key, translated at the button.
  const label = draft.editingId
    ? "groupPosts.updatePost"
    : draft.repeatWeekly
      ? "groupPosts.scheduleRecurring"
      : "groupPosts.schedulePost";
  // Whether a button can be used is asked of work.canSave, separately for "pending" and "draft".
  // It is passed as a function, not as an answer from this draw.
  return (
    <ScrollView contentContainerStyle={[styles.page, { paddingBottom: bottom + 16 }]}>
      <FieldLabel t={t} text={translate("groupPosts.publishAs")} />
      <Choices
        t={t}
        label={translate("groupPosts.publishAs")}
        choices={[
          ["group", translate("groupPosts.asGroup")],
          ["you", translate("groupPosts.asYou")],
        ]}
        value={asGroup ? "group" : "you"}
        onChange={(author) => work.setAsGroup(author === "group")}
      />
      <Card t={t} style={styles.card}>
        <Author t={t} group={group} asGroup={asGroup} />
        <TextField
          t={t}
          multiline
          rows={4}
          placeholder={translate("groupPosts.placeholder")}
          value={draft.text}
          onChange={(text) => work.change({ text })}
        />
        <Attachments t={t} work={work} />
      </Card>
      <TimeFields t={t} work={work} />
      <View style={styles.section}>
        <Section t={t} label={translate("groupPosts.onPublish")}>
          <Toggle
            t={t}
            icon={<Icon name="Shield" color={t.textDim} />}
            label={translate("groupPosts.pinLabel")}
            sub={translate("groupPosts.pinSub")}
            value={draft.pinned}
            onChange={(pinned) => work.change({ pinned })}
          />
          <Toggle
            t={t}
            icon={<Icon name="Bell" color={t.textDim} />}
            label={translate("groupPosts.notifyLabel", { n: count, count })}
            sub={translate("groupPosts.notifySub")}
            value={draft.notify}
            onChange={(notify) => work.change({ notify })}
          />
          <Toggle
            t={t}
            icon={<Icon name="Send" color={t.textDim} />}
            label={translate("groupPosts.repliesLabel")}
            sub={translate("groupPosts.repliesSub")}
            value={draft.replies}
            onChange={(replies) => work.change({ replies })}
          />
          <Toggle
            t={t}
            noBorder
            icon={<Icon name="Timer" color={t.textDim} />}
            label={translate("groupPosts.repeatLabel")}
            sub={translate("groupPosts.repeatSub")}
            value={draft.repeatWeekly}
            onChange={(repeatWeekly) => work.change({ repeatWeekly })}
          />
        </Section>
      </View>
      <SendButton
        t={t}
        isWide
        label={translate(label)}
        canSend={() => work.canSave("pending")}
        isBusy={isSaving}
        onSend={() => void save("pending")}
      />
      <GhostButton
        t={t}
        label={translate("groupPosts.saveDraft")}
        disabled={() => !work.canSave("draft")}
        onPress={() => void save("draft")}
      />
      <View style={styles.note}>
        <Icon name="Lock" size={12} color={t.textDim} />
        <AppText t={t} kind="label" style={styles.shrink}>
          {translate("groupPosts.encryptedNote")}
        </AppText>
      </View>
    </ScrollView>
  );
}

/**
 * Shows under whose name the post will appear. A group has the users icon in its own colour, or in
 * the accent colour when it has none. For the user, the translated word for "you" stands in for a
 * name, both in the line and in the avatar.
 */
function Author({ t, group, asGroup }: { t: ThemePalette; group: Group; asGroup: boolean }) {
  const { t: translate } = useTranslation();
  const photo = useIdentity((s) => s.avatarImage);
  const you = translate("groupAdmin.youLabel");
  return (
    <View style={styles.author}>
      {asGroup ? (
        <Icon name="Users" size={24} color={group.avatarColor ?? t.accent} />
      ) : (
        <Avatar t={t} size={28} name={you} color={t.accent} photoUri={photo} />
      )}
      <AppText t={t} kind="strong" numberOfLines={1} style={styles.shrink}>
        {asGroup ? group.name : you}
      </AppText>
      <View style={[styles.chip, { borderColor: t.accent }]}>
        <AppText t={t} kind="label" color={t.accent}>
          {translate("groupPosts.announceChip")}
        </AppText>
      </View>
    </View>
  );
}

/**
 * Sets the time through chips or the date picker. The draft stores which chip was chosen and the
 * picked date, while the moment that is shown comes from work.sendAt.
 */
function TimeFields({ t, work }: { t: ThemePalette; work: PostWork }) {
  const { t: translate } = useTranslation();
  // Opened by a tap on the time as well as by the custom chip. As the first can happen while
  // another chip is chosen, confirming sets the chip and customAt together.
  const [isPicking, setPicking] = useState(false);
  const { draft, sendAt } = work;
  // True when "custom" was chosen but no date confirmed, as after closing the picker without one.
  // The line then shows the custom label and the request to pick a date, instead of sendAt.
  const isOpen = draft.chip === "custom" && draft.customAt === null;
  // The device's own zone as Intl names it, for example "Europe/Berlin".
  const zone = new Intl.DateTimeFormat().resolvedOptions().timeZone;
  // Read once for each draw, so the countdown and the offer of today's chip rest on the same
  // moment. The countdown is as old as the last draw.
  const now = Date.now();
  const when = isOpen ? translate("groupPosts.custom") : formatWhenBig(sendAt, translate);
  const pickLabel = translate("groupPosts.pickDateTime");
  // Today's chip is spread in as a list of one pair or none, so no empty place is left in the row.
  // Its "as const" keeps the pair a tuple with a literal id, as the type of Choices asks;
  // otherwise it would widen to a list of strings.
  return (
    <>
      <View style={styles.head}>
        <AppText t={t} kind="label" style={styles.shrink}>
          {translate("groupPosts.scheduleFor")}
        </AppText>
        <AppText t={t} kind="label" numberOfLines={1} style={styles.shrink}>
          {`${translate("groupPosts.tz")}: ${zone}`}
        </AppText>
      </View>
      <Pressable
        role="button"
        aria-label={`${pickLabel}: ${when}`}
        onPress={() => setPicking(true)}
        style={({ pressed }) => [
          styles.time,
          {
            backgroundColor: pressed ? t.surface2 : t.surface,
            borderColor: t.border,
            borderRadius: t.radius,
          },
        ]}
      >
        <Icon name="Timer" size={24} color={t.accent} />
        <View style={styles.grow}>
          <AppText t={t} kind="heading">
            {when}
          </AppText>
          <AppText t={t} kind="label" color={t.accent}>
            {isOpen
              ? pickLabel
              : `${formatWhenSub(sendAt)} · ${formatCountdown(sendAt - now, translate)}`}
          </AppText>
        </View>
        <Icon name="ChevronRight" size={18} color={t.textFaint} />
      </Pressable>
      <Choices
        t={t}
        label={translate("groupPosts.scheduleFor")}
        choices={[
          ["1h", translate("groupPosts.chip1h")],
          ...(offersToday(now) ? [["today", translate("groupPosts.chipToday")] as const] : []),
          ["tomorrow", translate("groupPosts.chipTomorrow")],
          ["custom", translate("groupPosts.custom")],
        ]}
        value={draft.chip}
        onChange={(chip) => {
          // Only the chip is named in this change; a date comes from the picker's onConfirm.
          work.change({ chip });
          // A second tap on "custom" opens the picker again, because Choices also reports the
          // chosen one. That is how another date can be picked from the chips.
          if (chip === "custom") setPicking(true);
        }}
      />
      <SchedulePicker
        visible={isPicking}
        onClose={() => setPicking(false)}
        onConfirm={(customAt) => work.change({ chip: "custom", customAt })}
      />
    </>
  );
}

/**
 * The -16 of section cancels the page's padding of 16, so the two have to change together. Both
 * texts in head may shrink, which lets a long zone name be cut to its one line instead of running
 * out of the row.
 */
const styles = StyleSheet.create({
  page: { gap: 14, padding: 16 },
  card: { gap: 12 },
  author: { flexDirection: "row", alignItems: "center", gap: 10 },
  shrink: { flexShrink: 1 },
  chip: { borderWidth: 1, borderRadius: 8, paddingHorizontal: 6, paddingVertical: 1 },
  head: { flexDirection: "row", paddingHorizontal: 4, justifyContent: "space-between", gap: 12 },
  time: {
    flexDirection: "row",
    alignItems: "center",
    gap: 14,
    minHeight: 72,
    borderWidth: 1,
    paddingHorizontal: 16,
    paddingVertical: 10,
  },
  grow: { flex: 1, gap: 2 },
  section: { marginHorizontal: -16 }, // it brings margins of its own
  note: { flexDirection: "row", alignItems: "center", justifyContent: "center", gap: 8 },
});
