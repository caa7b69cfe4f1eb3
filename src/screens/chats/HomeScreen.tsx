/*
 * Shows the chats tab: a header, a notice when offline, the list of chats or of archived ones, and
 * the tab bar. The stores of contacts and messages supply what Chats sorts into active and
 * archived, and the same counts feed the rows and the sum at the archive's entry. Which of the two
 * lists is shown is not kept here: the prop showArchived says it, and the entry and the header of
 * the archive ask the parent to change it. With no chats at all, EmptyHero takes the place of the
 * list.
 */
import { useMemo } from "react";
import { useTranslation } from "react-i18next";
import { Pressable, RefreshControl, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { useClosing } from "@/components/closings";
import { Icon } from "@/components/Icon";
import { IconButton } from "@/components/IconButton";
import { ListDivider } from "@/components/ListDivider";
import { FlatList } from "@/components/lists";
import { OrvelMark } from "@/components/OrvelMark";
import { OrvelWord } from "@/components/OrvelWord";
import { useShown } from "@/components/shown";
import { TabBar, type TabId } from "@/components/TabBar";
import { UnreadBadge } from "@/components/UnreadBadge";
import { useSyncRefresh } from "@/components/useSyncRefresh";
import { useContacts } from "@/store/contacts";
import { useIdentity } from "@/store/identity";
import { useMessages } from "@/store/messages";
import { usePreferences } from "@/store/preferences";
import { type ThemePalette, useTheme } from "@/theme";
import type { Contact } from "@/types/contact";
import { Offline } from "./chat/ChatStrips";
import { EmptyHero } from "./EmptyHero";
import { ContactRow } from "./list/ContactRow";
import { MostUrgentNotice } from "./list/Notices";
import { listChats } from "./list/order";
import { usePublishRetry } from "./list/usePublishRetry";
import { useRowMenu } from "./list/useRowMenu";

interface HomeScreenProps {
  showArchived: boolean;
  /**
   * Called with true by the entry below the active chats, and with false by the header above the
   * archived ones.
   */
  onShowArchived: (isShown: boolean) => void;
  /** For longer than a moment, or the chats would move under the finger at each short break. */
  isOffline?: boolean;
  onOpenChat: (contact: Contact) => void;
  onAddContact: () => void;
  onSearch: () => void;
  onProfile: () => void;
  onContacts: () => void;
  onDistribution: () => void;
  onProfileSwitcher: () => void;
  /**
   * Handed on to the tab bar alone.
   */
  onCreateProfile?: () => void;
  onTab: (tab: TabId) => void;
}

/** The chats tab. */
export function HomeScreen(props: HomeScreenProps) {
  const { t } = useTheme();
  // True only before the contacts have been loaded once. An empty space then stands in for the
  // chats, or the page for a user without contacts would flash up at each start. A later reload
  // leaves the list where it is.
  const isFirstLoading = useContacts((s) => s.loading && !s.isLoaded && s.contacts.length === 0);
  return (
    <View style={styles.page}>
      <Header t={t} {...props} />
      {props.isOffline ? (
        <View style={styles.offline}>
          <Offline t={t} />
        </View>
      ) : null}
      {isFirstLoading ? <View style={styles.list} /> : <Chats t={t} {...props} />}
      <TabBar t={t} current="home" onChange={props.onTab} onCreateProfile={props.onCreateProfile} />
    </View>
  );
}

/** What stands between header and tabs. Each message that comes in draws it anew, and only it. */
function Chats({ t, ...props }: HomeScreenProps & { t: ThemePalette }) {
  const { showArchived, onShowArchived, onOpenChat, onAddContact, onProfile } = props;
  const identity = useIdentity((s) => s.identity);
  const contacts = useContacts((s) => s.contacts);
  const previews = useShown(useMessages, (s) => s.previews);
  const unreadCounts = useShown(useMessages, (s) => s.unreadCounts);
  // Null as long as there is no identity; the strip and the card then show a placeholder.
  const ownId = identity?.orvelId ?? null;
  // Sorted again when contacts, previews or the own id change, but not for a change of the unread
  // counts alone.
  const { active, archived } = useMemo(
    () => listChats(contacts, previews, ownId),
    [contacts, previews, ownId],
  );
  const { refreshing, onRefresh } = useSyncRefresh(identity);
  const rowMenu = useRowMenu();
  usePublishRetry();

  // Archived chats alone don't count as empty: with none active and two archived, the list has no
  // rows, but its footer still leads to the archive. An empty archive keeps its list too, as its
  // header holds the way back. The return must stay below the hooks, which React needs in the same
  // order at each render.
  if (!showArchived && active.length === 0 && archived.length === 0) {
    return (
      <EmptyHero t={t} onAdd={onAddContact}>
        <MostUrgentNotice>
          <IdentityCard t={t} ownId={ownId} onPress={onProfile} />
        </MostUrgentNotice>
      </EmptyHero>
    );
  }
  // Taken from the store without subscribing, since only its functions are needed here.
  const { pinContact, archiveContact } = useContacts.getState();
  // They scroll with the chats, or would leave them no room on a small screen.
  const notices = (
    <>
      <MostUrgentNotice />
      <IdentityStrip t={t} ownId={ownId} />
      {showArchived ? (
        <ArchiveHeader t={t} count={archived.length} onBack={() => onShowArchived(false)} />
      ) : null}
    </>
  );
  return (
    <>
      <FlatList
        ListHeaderComponent={notices}
        data={showArchived ? archived : active}
        keyExtractor={({ orvelId }) => orvelId}
        renderItem={({ item: contact }) => (
          <ContactRow
            t={t}
            contact={contact}
            preview={previews[contact.orvelId]}
            unread={unreadCounts[contact.orvelId] ?? 0}
            onPress={() => onOpenChat(contact)}
            onLongPress={() => rowMenu.open(contact)}
            onArchive={() => void archiveContact(contact.orvelId, true)}
            onPin={() => void pinContact(contact.orvelId, !contact.pinned)}
          />
        )}
        ItemSeparatorComponent={Divider}
        ListFooterComponent={
          !showArchived && archived.length > 0 ? (
            <ArchiveEntry
              t={t}
              count={archived.length}
              unread={archived.reduce((sum, { orvelId }) => sum + (unreadCounts[orvelId] ?? 0), 0)}
              onPress={() => onShowArchived(true)}
            />
          ) : undefined
        }
        refreshControl={
          <RefreshControl
            refreshing={refreshing}
            onRefresh={onRefresh}
            tintColor={t.accent}
            colors={[t.accent]}
          />
        }
        style={styles.list}
      />
      {rowMenu.menu}
    </>
  );
}

/**
 * Defined once outside of Chats: a function written in place would be a new component at each
 * render, and each line would be mounted again. 80 is also where the texts of the archive's entry
 * begin: 16 of padding, 50 of icon and 14 of gap.
 */
const Divider = () => <ListDivider marginLeft={80} />;

/**
 * The brand takes the width that the four buttons leave and is itself a button: a press opens the
 * profile, a long press the profile switcher.
 */
function Header({ t, ...props }: HomeScreenProps & { t: ThemePalette }) {
  const { t: translate } = useTranslation();
  // While this is set, a long press on the brand does nothing; the short press works as before.
  const duressActive = usePreferences((s) => s.duressActive);
  return (
    <View style={styles.header}>
      <Pressable
        role="button"
        aria-label={translate("home.brandA11y")}
        onPress={props.onProfile}
        onLongPress={duressActive ? undefined : props.onProfileSwitcher}
        style={styles.brand}
      >
        <View style={styles.mark}>
          <OrvelMark t={t} size={26} />
        </View>
        <OrvelWord t={t} size={22} />
      </Pressable>
      <IconButton t={t} icon="Search" label={translate("common.search")} onPress={props.onSearch} />
      <IconButton
        t={t}
        icon="User"
        label={translate("common.contacts")}
        onPress={props.onContacts}
      />
      <IconButton
        t={t}
        icon="Broadcast"
        label={translate("home.distributionLists")}
        onPress={props.onDistribution}
      />
      <IconButton
        t={t}
        icon="Plus"
        label={translate("addContact.title")}
        color={t.accent}
        onPress={props.onAddContact}
      />
    </View>
  );
}

/**
 * Shown by the strip and the card in place of an id that isn't there yet.
 */
const NO_ID = "— — —";

/**
 * One line above the list with the own id and the state of encryption. Both are a single text that
 * may shrink, so on a narrow screen they wrap together beside the lock.
 */
function IdentityStrip({ t, ownId }: { t: ThemePalette; ownId: string | null }) {
  const { t: translate } = useTranslation();
  return (
    <View style={styles.strip}>
      <Icon name="Lock" size={12} color={t.textDim} />
      <AppText t={t} kind="label" style={styles.stripText}>
        {`${ownId ?? NO_ID} · ${translate("home.e2eeStatus")}`}
      </AppText>
    </View>
  );
}

interface IdentityCardProps {
  t: ThemePalette;
  ownId: string | null;
  onPress: () => void;
}

/**
 * The larger form of the strip, used only while there are no chats. It leads to the profile
 * through onPress.
 */
function IdentityCard({ t, ownId, onPress }: IdentityCardProps) {
  const { t: translate } = useTranslation();
  return (
    <Pressable
      role="button"
      onPress={onPress}
      style={[styles.card, { backgroundColor: t.surface, borderColor: t.border }]}
    >
      <Icon name="Check" size={20} color={t.accent} />
      <View style={styles.cardTexts}>
        <AppText t={t} kind="secondary">
          {translate("home.identityCreated")}
        </AppText>
        <AppText t={t} kind="mono" color={t.accent}>
          {ownId ?? NO_ID}
        </AppText>
      </View>
      <AppText t={t} kind="label">
        {translate("home.view")}
      </AppText>
    </Pressable>
  );
}

interface ArchiveHeaderProps {
  t: ThemePalette;
  /**
   * All archived chats, not only those with unread messages.
   */
  count: number;
  onBack: () => void;
}

/**
 * Stands on top of the archived chats as the way back. It is part of the list's header, so it
 * scrolls away with the notices.
 */
function ArchiveHeader({ t, count, onBack }: ArchiveHeaderProps) {
  const { t: translate } = useTranslation();
  useClosing();
  return (
    <Pressable role="button" onPress={onBack} style={styles.archiveHeader}>
      <Icon name="ChevronLeft" size={20} color={t.text} />
      <AppText t={t} kind="label" color={t.text}>
        {`${translate("home.archived")} (${count})`}
      </AppText>
    </Pressable>
  );
}

interface ArchiveEntryProps {
  t: ThemePalette;
  /**
   * Chats, not messages: two archived chats with 3 and 0 unread messages give a count of 2 and an
   * unread of 3.
   */
  count: number;
  /** Messages, which the tab counts as well. */
  unread: number;
  onPress: () => void;
}

/**
 * The last item below the active chats, present only if something is archived. Its badge keeps
 * unread messages findable that the tab's number includes but no row above explains.
 */
function ArchiveEntry({ t, count, unread, onPress }: ArchiveEntryProps) {
  const { t: translate } = useTranslation();
  return (
    <Pressable role="button" onPress={onPress} style={styles.archive}>
      <View style={[styles.archiveIcon, { backgroundColor: t.surface2 }]}>
        <Icon name="Archive" size={20} color={t.textDim} />
      </View>
      <View style={styles.cardTexts}>
        <AppText t={t} kind="label" color={t.text}>
          {translate("home.archived")}
        </AppText>
        <AppText t={t} kind="secondary">
          {translate("home.archivedCount", { count })}
        </AppText>
      </View>
      <UnreadBadge t={t} count={unread} />
      <Icon name="ChevronRight" size={18} color={t.textFaint} />
    </Pressable>
  );
}

/**
 * The brand and its mark are both 48 high. The mark thus fills the first line, and a name that
 * wraps begins below the box, where overflow hides it whole instead of cutting it in half.
 */
const styles = StyleSheet.create({
  page: { flex: 1 },
  header: {
    flexDirection: "row",
    alignItems: "center",
    minHeight: 60,
    paddingLeft: 16,
    paddingRight: 4,
  },
  /** A name that has no room beside the mark wraps to a second line, which can't be seen. */
  brand: {
    flex: 1,
    flexDirection: "row",
    flexWrap: "wrap",
    alignItems: "center",
    columnGap: 10,
    height: 48,
    overflow: "hidden",
  },
  mark: { height: 48, justifyContent: "center" },
  offline: { paddingBottom: 10 },
  strip: {
    flexDirection: "row",
    alignItems: "center",
    gap: 6,
    paddingHorizontal: 16,
    paddingBottom: 10,
  },
  stripText: { flexShrink: 1, fontSize: 9.5, lineHeight: 14, letterSpacing: 0 },
  card: {
    flexDirection: "row",
    alignItems: "center",
    gap: 12,
    marginHorizontal: 16,
    marginBottom: 10,
    padding: 14,
    borderWidth: 1,
    borderRadius: 14,
  },
  cardTexts: { flex: 1, gap: 2 },
  list: { flex: 1 },
  archiveHeader: {
    flexDirection: "row",
    alignItems: "center",
    gap: 8,
    minHeight: 48,
    paddingHorizontal: 14,
  },
  archive: {
    flexDirection: "row",
    alignItems: "center",
    gap: 14,
    minHeight: 76,
    paddingHorizontal: 16,
  },
  archiveIcon: {
    width: 50,
    height: 50,
    borderRadius: 25,
    alignItems: "center",
    justifyContent: "center",
  },
});
