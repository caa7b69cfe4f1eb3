/*
 * Lists the contacts and chats whose mute is in force and lets the user lift them one by one.
 * `mutedRows` works the rows out anew at each render from contacts, groups, preferences and the
 * current time, so nothing is kept here. `unmute` writes to the store that the row's kind points
 * to, and the subscription to that store redraws the list.
 */
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { GhostButton } from "@/components/GhostButton";
import { Icon } from "@/components/Icon";
import { Section } from "@/components/Section";
import { writtenTime } from "@/i18n/writtenTime";
import { withChatMute } from "@/notifications/muteRules";
import { useContacts } from "@/store/contacts";
import { useGroups } from "@/store/groups";
import { usePreferences } from "@/store/preferences";
import { useTheme } from "@/theme";
import { type MutedRow, mutedRows } from "./mutedRows";

async function unmute({ id, kind }: MutedRow): Promise<void> {
  // A contact's mute is kept with the contact, a chat's in the preferences. Somebody muted both
  // ways has two rows, and this lifts just the one that was pressed.
  if (kind === "contact") return useContacts.getState().muteContact(id, false);
  const preferences = usePreferences.getState();
  // Both fields come from one snapshot, taken before the first write, so the list and the end
  // times belong together.
  const { mutedChats, mutedChatsUntil } = withChatMute(preferences, id, false);
  await preferences.set("mutedChats", mutedChats);
  await preferences.set("mutedChatsUntil", mutedChatsUntil);
}

const timeOf = (time: number): string =>
  writtenTime(time, {
    day: "2-digit",
    month: "2-digit",
    hour: "2-digit",
    minute: "2-digit",
  });

/** Everybody and everything that is muted now. */
export function MutedSection({ disabled }: { disabled: boolean }) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const contacts = useContacts((s) => s.contacts);
  const groups = useGroups((s) => s.groups);
  // Called without a selector, the hook follows the whole preferences store, so a change of either
  // mute field redraws the rows. One time is used for all of them.
  const rows = mutedRows(contacts, groups, usePreferences(), Date.now());
  const title = translate("notifications.mutedSectionTitle", { count: rows.length });
  // With nothing muted the title, whose count is then 0, stands alone as a heading without a
  // section around it.
  if (rows.length === 0) {
    return (
      <AppText t={t} kind="label" role="heading" aria-level={2} style={styles.title}>
        {title}
      </AppText>
    );
  }
  // The key joins kind and id, because a person muted both ways gives two rows with the same id.
  // An end time of 0 or none is written as the word for always.
  return (
    <Section t={t} label={title}>
      {rows.map((row, index) => (
        <View
          key={`${row.kind} ${row.id}`}
          style={[
            styles.row,
            index < rows.length - 1 && [styles.line, { borderBottomColor: t.divider }],
            disabled && styles.disabled,
          ]}
        >
          <Icon name="BellOff" color={t.textDim} />
          <View style={styles.texts}>
            <AppText t={t} numberOfLines={1}>
              {row.name}
            </AppText>
            <AppText t={t} kind="label">
              {translate("notifications.mutedUntil", {
                until: row.until ? timeOf(row.until) : translate("notifications.always"),
              })}
            </AppText>
          </View>
          <GhostButton
            t={t}
            full={false}
            disabled={disabled}
            label={translate("notifications.unmuteBtn")}
            aria-label={`${translate("notifications.unmuteBtn")}: ${row.name}`}
            onPress={() => void unmute(row).catch(() => {})}
            style={styles.button}
          />
        </View>
      ))}
    </Section>
  );
}

const styles = StyleSheet.create({
  title: { marginHorizontal: 20, marginVertical: 10 },
  row: {
    flexDirection: "row",
    alignItems: "center",
    gap: 12,
    minHeight: 64,
    paddingLeft: 16,
    paddingRight: 10,
    paddingVertical: 8,
  },
  line: { borderBottomWidth: 1 },
  disabled: { opacity: 0.5 },
  texts: { flex: 1, gap: 2 },
  button: { alignSelf: "center", minHeight: 48, paddingHorizontal: 14 },
});
