/*
 * A modal sheet with a search field over a list of contacts. The search text belongs to the
 * caller: typing goes out through onQuery, comes back as query, and the list is filtered anew at
 * each render. A tap on a row goes through the sheet's shared press guard to the caller's onPick.
 * Nothing here closes the sheet, the caller does so by visible.
 */
import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import { Pressable, StyleSheet, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import type { ThemePalette } from "@/theme";
import type { Contact } from "@/types/contact";
import { AppText } from "./AppText";
import { ContactAvatar } from "./ContactAvatar";
import { Icon } from "./Icon";
import { FlatList } from "./lists";
import { Modal } from "./Modal";
import { NewWindow } from "./NewWindow";
import { TextField } from "./TextField";
import { useOnePress } from "./useOnePress";

interface ContactSheetProps {
  t: ThemePalette;
  visible: boolean;
  title: string;
  /** Those that fit the search are listed. */
  contacts: readonly Contact[];
  /**
   * Shown when there are no contacts at all, and also when none fits the search.
   */
  emptyText: string;
  query: string;
  onQuery: (query: string) => void;
  onClose: () => void;
  onPick: (contact: Contact) => void;
  /** Behind the name. */
  trailing: (contact: Contact) => ReactNode;
  /** The Orvel ID of the contact for whom something is being done; the others wait. */
  busyWith?: string | null;
}

/**
 * An empty or blank query lets all contacts through. Otherwise the query has to occur somewhere in
 * the name or the ID, whatever the case: "ann" finds "Joanna".
 */
const fits = ({ name, orvelId }: Contact, query: string): boolean =>
  !query.trim() || [name, orvelId].some((text) => text.toLowerCase().includes(query.toLowerCase()));

/** Lets the user choose one of some contacts, from the lower edge of the screen. */
export function ContactSheet(props: ContactSheetProps) {
  const { t, visible, title, contacts, emptyText, query, onQuery, onClose, onPick } = props;
  const { t: translate } = useTranslation();
  // The bottom padding is the inset, but at least 12: an inset of 0 gives 12, one of 34 gives 34.
  // It overrides the sheet's general padding of 16 on that side.
  const { bottom } = useSafeAreaInsets();
  const pressOnce = useOnePress();
  // All rows share the one guard from useOnePress, as it is made here and not in the row. The rows
  // get the sheet's props first and this function after them, so it takes the place of the
  // caller's onPick.
  const pick = (contact: Contact) => pressOnce(() => onPick(contact));
  return (
    <Modal
      transparent
      statusBarTranslucent
      visible={visible}
      animationType="slide"
      onRequestClose={onClose}
    >
      <NewWindow style={styles.all}>
        <Pressable aria-label={translate("common.cancel")} onPress={onClose} style={styles.dim} />
        <View
          style={[
            styles.sheet,
            { backgroundColor: t.surface, paddingBottom: Math.max(bottom, 12) },
          ]}
        >
          <View style={[styles.handle, { backgroundColor: t.borderStrong }]} />
          <AppText t={t} kind="label" role="heading" style={styles.title}>
            {title}
          </AppText>
          <TextField
            t={t}
            keyboard="search"
            icon={<Icon name="Search" size={18} color={t.textDim} />}
            placeholder={`${translate("common.search")}...`}
            value={query}
            onChange={onQuery}
          />
          <FlatList
            data={contacts.filter((contact) => fits(contact, query))}
            keyExtractor={({ orvelId }) => orvelId}
            renderItem={({ item }) => <ContactRow {...props} contact={item} onPick={pick} />}
            ListEmptyComponent={
              <AppText t={t} color={t.textDim} style={styles.empty}>
                {emptyText}
              </AppText>
            }
          />
        </View>
      </NewWindow>
    </Modal>
  );
}

/**
 * The rows are given all props of the sheet, but only these are used. The title is among them
 * because screen readers hear it before the name, as in "title: name".
 */
type ContactRowProps = Pick<
  ContactSheetProps,
  "t" | "title" | "onPick" | "trailing" | "busyWith"
> & {
  contact: Contact;
};

function ContactRow({ t, title, contact, onPick, trailing, busyWith = null }: ContactRowProps) {
  const { orvelId, name } = contact;
  // With busyWith null or left out, no row is busy and none is dimmed. Once it holds an ID, the
  // row with that ID can't be pressed and keeps its full colour, while the others fade to 0.4.
  const isBusy = busyWith === orvelId;
  return (
    <Pressable
      role="button"
      aria-label={`${title}: ${name}`}
      disabled={isBusy}
      onPress={() => onPick(contact)}
      style={({ pressed }) => [
        styles.row,
        pressed && { backgroundColor: t.surface2 },
        busyWith !== null && !isBusy && styles.others,
      ]}
    >
      <ContactAvatar t={t} size={40} contact={contact} />
      <View style={styles.grow}>
        <AppText t={t} kind="strong" numberOfLines={1}>
          {name}
        </AppText>
        <AppText t={t} kind="mono" color={t.textDim} numberOfLines={1} style={styles.id}>
          {orvelId}
        </AppText>
      </View>
      {trailing(contact)}
    </Pressable>
  );
}

/**
 * The sheet takes at most three quarters of the window's height, so some of the dimmed screen
 * stays free to tap. IDs and names are cut to one line each.
 */
const styles = StyleSheet.create({
  all: { flex: 1, justifyContent: "flex-end" },
  dim: { position: "absolute", inset: 0, backgroundColor: "rgba(0,0,0,0.5)" },
  sheet: {
    alignSelf: "center",
    width: "100%",
    maxWidth: 480,
    maxHeight: "75%",
    gap: 12,
    padding: 16,
    borderTopLeftRadius: 22,
    borderTopRightRadius: 22,
  },
  handle: { alignSelf: "center", width: 40, height: 4, borderRadius: 2 },
  title: { letterSpacing: 1.2 },
  row: {
    flexDirection: "row",
    alignItems: "center",
    gap: 12,
    minHeight: 56,
    paddingHorizontal: 8,
    borderRadius: 12,
  },
  others: { opacity: 0.4 },
  grow: { flex: 1 },
  id: { fontSize: 12, lineHeight: 16 },
  empty: { paddingVertical: 32, textAlign: "center" },
});
