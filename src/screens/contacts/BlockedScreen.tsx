/*
 * Lists the blocked contacts by name and lets the user unblock them, one at a time and after a
 * question. The rows are derived from the contact store and no copy is kept here, so a contact
 * leaves the list once the store no longer has it as blocked.
 */
import { useMemo } from "react";
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { AppText } from "@/components/AppText";
import { BackButton } from "@/components/BackButton";
import { EmptyState } from "@/components/EmptyState";
import { GhostButton } from "@/components/GhostButton";
import { FlatList } from "@/components/lists";
import { PersonRow } from "@/components/PersonRow";
import { TopBar } from "@/components/TopBar";
import { themedAlert } from "@/components/themedAlert";
import { useContacts } from "@/store/contacts";
import { useTheme } from "@/theme";
import type { Contact } from "@/types/contact";
import { sortByName } from "./people";

/** Everybody who is blocked, also those who were removed with it: only here they can be unblocked. */
export function BlockedContactsScreen({ onBack }: { onBack: () => void }) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  // Added to the padding under the list, so that the last row can be scrolled clear of the
  // system's bar or the rounded edge of the display.
  const { bottom } = useSafeAreaInsets();
  const contacts = useContacts((s) => s.contacts);
  // Filtered here and not in the selector, which would return a new array on every call and so
  // look like a change each time. The memo also saves sorting again while the contacts stay the
  // same.
  const blocked = useMemo(() => sortByName(contacts.filter((one) => one.blocked)), [contacts]);

  // Only opens the question; nothing changes until its second button is pressed.
  const unblock = ({ orvelId, name }: Contact) =>
    themedAlert(translate("blocked.unblockTitle", { name }), translate("blocked.unblockDesc"), [
      { text: translate("common.cancel"), style: "cancel" },
      {
        text: translate("contactDetail.unblock"),
        // Not awaited, and a failure is swallowed: no message tells the user that unblocking
        // didn't work.
        onPress: () =>
          void useContacts
            .getState()
            .setBlocked(orvelId, false)
            .catch(() => {}),
      },
    ]);

  // The button of each row says the same, so its aria-label adds the name: a screen reader can
  // tell whom it would unblock. The intro is the header of the list and scrolls away with it, and
  // it shows above the empty state too.
  return (
    <View style={[styles.page, { backgroundColor: t.bg }]}>
      <TopBar
        t={t}
        title={translate("blocked.title")}
        left={<BackButton t={t} onPress={onBack} />}
      />
      <FlatList
        data={blocked}
        keyExtractor={({ orvelId }) => orvelId}
        renderItem={({ item }) => (
          <PersonRow
            t={t}
            contact={item}
            avatarSize={40}
            trailing={
              <GhostButton
                t={t}
                full={false}
                label={translate("contactDetail.unblock")}
                aria-label={`${translate("contactDetail.unblock")}: ${item.name}`}
                onPress={() => unblock(item)}
                style={styles.unblock}
              />
            }
          />
        )}
        ListHeaderComponent={
          <AppText t={t} kind="secondary" style={styles.intro}>
            {translate("blocked.intro")}
          </AppText>
        }
        ListEmptyComponent={
          <EmptyState
            t={t}
            icon="Ban"
            title={translate("blocked.emptyTitle")}
            text={translate("blocked.emptyDesc")}
          />
        }
        style={styles.page}
        contentContainerStyle={{ paddingBottom: bottom + 16 }}
      />
    </View>
  );
}

/**
 * `page` is used twice, for the whole screen and for the list, which fills what the top bar
 * leaves.
 */
const styles = StyleSheet.create({
  page: { flex: 1 },
  intro: { padding: 16 },
  unblock: { alignSelf: "center", minHeight: 48, marginRight: 16, paddingHorizontal: 16 },
});
