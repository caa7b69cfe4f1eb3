/*
 * Lists the scheduled messages held in the store and lets the user cancel those that are still
 * pending. Mounting the screen asks the store to load; the rows then come from the store's state,
 * so a change there redraws the list. The screen looks up the group name for each row, while the
 * row finds its contact name by itself. Cancelling goes through a confirmation and back to the
 * store, which is the one place the list is changed from.
 */
import { useEffect } from "react";
import { useTranslation } from "react-i18next";
import { Pressable, StyleSheet, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { AppText } from "@/components/AppText";
import { Card } from "@/components/Card";
import { Icon } from "@/components/Icon";
import { IconButton } from "@/components/IconButton";
import { FlatList } from "@/components/lists";
import { TOUCH_SIZE } from "@/components/metrics";
import { TopBar } from "@/components/TopBar";
import { themedAlert } from "@/components/themedAlert";
import { DAY_AND_TIME, writtenTime } from "@/i18n/writtenTime";
import { MAX_ATTEMPTS } from "@/socket/scheduled/outcome";
import { useContacts } from "@/store/contacts";
import { useGroups } from "@/store/groups";
import { useScheduledMessages } from "@/store/scheduledMessages";
import { type ThemePalette, useTheme } from "@/theme";
import type { ScheduledMessage } from "@/types/queue";

/**
 * Cuts the id of a recipient who is not among the contacts: "ABC-DEFG-HJKM" has 13 characters and
 * is shown as "ABC-DEFG-HJK…".
 */
const SHORT_ID_LENGTH = 12;

/**
 * Decides three things that have to agree: the place in the list, the colour of the icon and
 * whether a row can be cancelled.
 */
const isPending = ({ status }: ScheduledMessage): boolean => status === "pending";

/** All that the user has scheduled, in every chat: first what is still to go out. */
export function ScheduledScreen({ onBack }: { onBack: () => void }) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { bottom } = useSafeAreaInsets();
  const scheduled = useScheduledMessages((s) => s.scheduled);
  const groups = useGroups((s) => s.groups);
  // Runs once, on mounting. A load that fails is not reported; the list goes on showing what the
  // store holds.
  useEffect(() => {
    useScheduledMessages
      .getState()
      .loadPending()
      .catch(() => {});
  }, []);
  // Each row passes exactly one of the two filters, so none is lost or doubled. A filter keeps
  // order, so within both parts the rows stand as the store has them.
  const rows = [...scheduled.filter(isPending), ...scheduled.filter((row) => !isPending(row))];

  return (
    <View style={[styles.page, { backgroundColor: t.bg }]}>
      <TopBar
        t={t}
        big
        title={translate("scheduled.listTitle")}
        left={
          <IconButton
            t={t}
            icon="ChevronLeft"
            label={translate("scheduled.backA11y")}
            onPress={onBack}
          />
        }
      />
      <FlatList
        data={rows}
        keyExtractor={({ id }) => id}
        contentContainerStyle={[styles.list, { paddingBottom: bottom + 16 }]}
        ListHeaderComponent={
          <Card t={t}>
            <AppText t={t} kind="secondary">
              {translate("scheduled.about")}
            </AppText>
          </Card>
        }
        ListEmptyComponent={
          <View style={styles.empty}>
            <Icon name="Timer" size={40} color={t.textFaint} />
            <AppText t={t} color={t.textDim} style={styles.centred}>
              {translate("scheduled.empty")}
            </AppText>
          </View>
        }
        renderItem={({ item }) => (
          <ScheduledRow
            t={t}
            row={item}
            groupName={groups.find(({ id }) => id === item.groupId)?.name}
          />
        )}
      />
    </View>
  );
}

/**
 * Gives a translation key, not a text. The object is indexed by the status type, so under strict
 * type checking a new status has to be given a key here, and a colour in the function below.
 */
const statusLabelKey = (status: ScheduledMessage["status"]): string =>
  ({
    sent: "scheduled.statusSent",
    failed: "scheduled.statusFailed",
    pending: "scheduled.statusPending",
    draft: "groupPosts.draftChip",
  })[status];

/**
 * Pending and draft share the faint colour, so there the written status alone tells them apart.
 */
const statusColor = (t: ThemePalette, status: ScheduledMessage["status"]): string =>
  ({ sent: t.accent, failed: t.warn, pending: t.textFaint, draft: t.textFaint })[status];

interface ScheduledRowProps {
  t: ThemePalette;
  row: ScheduledMessage;
  /**
   * Undefined for a direct message, and also for a group that is not in the store; the row tells
   * the two apart by `groupId`.
   */
  groupName: string | undefined;
}

/**
 * Draws one message and, while it is pending, the button that cancels it. Attempts are shown from
 * the first one counted, whatever the status.
 */
function ScheduledRow({ t, row, groupName }: ScheduledRowProps) {
  const { t: translate } = useTranslation();
  const { id, recipientOrvelId, groupId, status, sendAt, retryCount } = row;
  const contactName = useContacts((s) => s.get(recipientOrvelId)?.name);
  // A group id decides first, so the contact is not considered for a group post. An unknown group
  // gets the translated fallback, an unknown contact the shortened id. Only a missing name falls
  // back; an empty one would be shown as it is.
  const name = groupId
    ? (groupName ?? translate("scheduled.groupFallback"))
    : (contactName ?? `${recipientOrvelId.slice(0, SHORT_ID_LENGTH)}…`);
  const when = writtenTime(sendAt, DAY_AND_TIME);
  const statusText = translate(statusLabelKey(status));

  // Pressing Cancel only asks. Nothing happens to the message until the destructive button of the
  // alert is pressed.
  const cancel = () =>
    themedAlert(translate("scheduled.cancelTitle"), translate("scheduled.cancelDesc"), [
      { text: translate("common.no"), style: "cancel" },
      {
        text: translate("scheduled.cancelTitle"),
        style: "destructive",
        // A refused cancellation raises no alert; the row is drawn from the store and stays for as
        // long as it is there.
        onPress: () =>
          void useScheduledMessages
            .getState()
            .cancelScheduled(id)
            .catch(() => {}),
      },
    ]);

  // The description is one element for a screen reader, read by its label. The button stands
  // beside it, not within it, because the children of an accessible view cannot be reached one by
  // one.
  return (
    <Card t={t} style={styles.row}>
      <View
        accessible
        aria-label={translate("scheduled.rowA11y", { name, when, status: statusText })}
        style={styles.about}
      >
        <Icon
          name={groupId ? "Users" : "Timer"}
          size={22}
          color={isPending(row) ? t.accent : t.textFaint}
        />
        <View style={styles.grow}>
          <View style={styles.head}>
            <AppText t={t} kind="strong" numberOfLines={1} style={styles.grow}>
              {name}
            </AppText>
            <AppText t={t} kind="label" color={statusColor(t, status)}>
              {statusText}
            </AppText>
          </View>
          <AppText t={t} kind="secondary">
            {when}
          </AppText>
          <AppText t={t} kind="label" style={styles.tag}>
            {translate(groupId ? "scheduled.badgeGroupPost" : "scheduled.badgeDirect")}
          </AppText>
          {retryCount > 0 ? (
            <AppText t={t} kind="caption" color={t.warn}>
              {translate("scheduled.attempts", { done: retryCount, most: MAX_ATTEMPTS })}
            </AppText>
          ) : null}
        </View>
      </View>
      {isPending(row) ? (
        <Pressable
          role="button"
          aria-label={translate("scheduled.cancelA11y", { name })}
          onPress={cancel}
          style={({ pressed }) => [styles.cancel, pressed && styles.pressed]}
        >
          <AppText t={t} kind="strong" color={t.danger}>
            {translate("common.cancel")}
          </AppText>
        </Pressable>
      ) : null}
    </Card>
  );
}

/**
 * `minWidth: 0` lets a long name shrink and be cut instead of pushing the status out of the row.
 * The negative margin of `cancel` takes back 12 of the height that TOUCH_SIZE demands, so the card
 * grows less.
 */
const styles = StyleSheet.create({
  page: { flex: 1 },
  list: { flexGrow: 1, gap: 12, padding: 16 },
  empty: { alignItems: "center", gap: 16, paddingVertical: 48 },
  centred: { textAlign: "center" },
  row: { gap: 0 },
  about: { flexDirection: "row", gap: 12 },
  grow: { flex: 1, minWidth: 0 },
  head: { flexDirection: "row", alignItems: "center", gap: 8 },
  tag: { paddingTop: 6 },
  cancel: {
    alignSelf: "flex-end",
    justifyContent: "center",
    minHeight: TOUCH_SIZE,
    marginBottom: -12,
    paddingHorizontal: 8,
  },
  pressed: { opacity: 0.6 },
});
