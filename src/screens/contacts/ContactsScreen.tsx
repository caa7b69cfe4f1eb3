/*
 * Lists the user's contacts under headings, with a search field, a count and a button for adding
 * somebody. The store's contacts go through a chain: acquaintances are picked and sorted, the
 * query narrows them, useFirstRows hands on the rows to draw, and inSections groups those for the
 * list. Each step takes the result of the one before, so their order matters. Where no section is
 * left, Nobody works out from the store's state what to show instead.
 */
import { memo, useEffect, useMemo, useState } from "react";
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { AboveKeyboard } from "@/components/AboveKeyboard";
import { AppText } from "@/components/AppText";
import { BackButton } from "@/components/BackButton";
import { EmptyState } from "@/components/EmptyState";
import { IconButton } from "@/components/IconButton";
import { ListDivider } from "@/components/ListDivider";
import { SectionList } from "@/components/lists";
import { PersonRow } from "@/components/PersonRow";
import { SearchField } from "@/components/SearchField";
import { TopBar } from "@/components/TopBar";
import { useFirstRows, WINDOW_SIZE } from "@/components/useFirstRows";
import { useContacts } from "@/store/contacts";
import { type ThemePalette, useTheme } from "@/theme";
import type { Contact } from "@/types/contact";
import { acquaintances, findPeople, inSections, sortByName } from "./people";

interface ContactsScreenProps {
  onBack: () => void;
  onAddContact: () => void;
  onOpenContact: (contact: Contact) => void;
  onChat: (contact: Contact) => void;
}

/** Everybody whom the user knows, from A to Z. */
export function ContactsScreen({ onBack, onAddContact, ...leads }: ContactsScreenProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { bottom } = useSafeAreaInsets();
  const contacts = useContacts((s) => s.contacts);
  const [query, setQuery] = useState("");
  // Kept apart from the search, so that a keystroke repeats only findPeople and not the sorting,
  // which runs again when the store's contacts change.
  const byName = useMemo(() => sortByName(acquaintances(contacts)), [contacts]);
  const listed = useMemo(() => findPeople(byName, query), [byName, query]);
  // The count on the page reads listed and not rows, so it tells how many people fit the query,
  // whatever part of them is handed on for drawing.
  const rows = useFirstRows(listed, query);
  const sections = useMemo(() => inSections(rows), [rows]);
  // Runs once, on mounting. The void matters: React takes what an effect returns for its cleanup
  // function, and a promise is none.
  useEffect(() => void useContacts.getState().hydrate(), []);

  return (
    <AboveKeyboard style={[styles.page, { backgroundColor: t.bg }]}>
      <TopBar
        t={t}
        big
        title={translate("contacts.title")}
        left={<BackButton t={t} onPress={onBack} />}
        right={
          <IconButton
            t={t}
            icon="Plus"
            color={t.accent}
            label={translate("contacts.addContact")}
            onPress={onAddContact}
          />
        }
      />
      <SearchField
        t={t}
        value={query}
        onChange={setQuery}
        placeholder={translate("contacts.searchPlaceholder")}
        style={styles.search}
      />
      <AppText t={t} kind="label" style={styles.count}>
        {translate("contacts.contactCount", { count: listed.length })}
      </AppText>
      <SectionList
        sections={sections}
        keyExtractor={({ orvelId }) => orvelId}
        stickySectionHeadersEnabled={false}
        windowSize={WINDOW_SIZE}
        renderSectionHeader={({ section }) => (
          <AppText t={t} kind="mono" role="heading" color={t.accent} style={styles.heading}>
            {section.heading}
          </AppText>
        )}
        renderItem={({ item }) => <ContactRow t={t} contact={item} {...leads} />}
        ItemSeparatorComponent={Divider}
        ListEmptyComponent={<Nobody t={t} onAddContact={onAddContact} />}
        style={styles.page}
        contentContainerStyle={{ paddingBottom: bottom + 16 }}
      />
    </AboveKeyboard>
  );
}

/**
 * Defined outside the screen, so that it stays the same component type between renders. Written
 * inline, it would be a new type each time, and React would mount the dividers anew.
 */
const Divider = () => <ListDivider marginLeft={70} />;

/**
 * The two callbacks borrow the screen's own types, since the screen spreads them unchanged into
 * each row as the rest of its props.
 */
interface ContactRowProps extends Pick<ContactsScreenProps, "onOpenContact" | "onChat"> {
  t: ThemePalette;
  contact: Contact;
}

/**
 * memo skips a row whose props are the same as before. That takes a palette, a contact object and
 * callbacks that keep their identity: a caller that passes new arrow functions on each render
 * makes the drawn rows render again.
 */
const ContactRow = memo(function ContactRow(props: ContactRowProps) {
  const { t, contact, onOpenContact, onChat } = props;
  const { t: translate } = useTranslation();
  // The name is part of the chat button's label, because the buttons would otherwise all sound
  // alike to a screen reader.
  return (
    <PersonRow
      t={t}
      contact={contact}
      avatarSize={42}
      onPress={() => onOpenContact(contact)}
      trailing={
        <View style={styles.chat}>
          <IconButton
            t={t}
            icon="Chat"
            color={t.textDim}
            label={`${translate("contactDetail.sendMessage")}: ${contact.name}`}
            onPress={() => onChat(contact)}
          />
        </View>
      }
    />
  );
});

/** There is nobody at all, nobody who fits, or nobody yet who could be read. */
function Nobody({ t, onAddContact }: { t: ThemePalette; onAddContact: () => void }) {
  const { t: translate } = useTranslation();
  // Called without a selector, the hook follows the whole store, so a change of loading or error
  // redraws this by itself.
  const { contacts, loading, error, hydrate } = useContacts();
  // Tested first, because an empty list doesn't mean an empty store. With three contacts stored
  // and a query that fits none of them, the list is empty but contacts.length is 3, and the user
  // is told about the search instead of being asked to add somebody.
  if (contacts.length > 0) {
    return (
      <EmptyState
        t={t}
        icon="Users"
        title={translate("contacts.noResultsTitle")}
        text={translate("contacts.noResultsDesc")}
      />
    );
  }
  // Nothing is drawn while loading, so that the text for an empty contact list doesn't flash up
  // before the stored contacts have arrived.
  if (loading) return null;
  if (error !== null) {
    // Repeats the call that the screen makes on mounting, since a failed load isn't tried again
    // from here without the user.
    const retry = { label: translate("common.retry"), onPress: () => void hydrate() };
    return <EmptyState t={t} icon="Warning" title={translate("common.error")} action={retry} />;
  }
  return (
    <EmptyState
      t={t}
      icon="Users"
      title={translate("contacts.emptyTitle")}
      text={translate("contacts.emptyDesc")}
      action={{ label: translate("contacts.addContact"), onPress: onAddContact }}
    />
  );
}

const styles = StyleSheet.create({
  page: { flex: 1 },
  search: { marginHorizontal: 16 },
  count: { paddingHorizontal: 20, paddingTop: 12, paddingBottom: 4 },
  heading: { paddingHorizontal: 20, paddingTop: 14, paddingBottom: 4 },
  chat: { paddingRight: 8 },
});
