/*
 * Collects a name and a set of contacts and makes a distribution list of them. The entries are
 * held by the outer component, outside the modal, so closing it doesn't lose them; the inner one
 * shows, edits and saves them. A pick goes up as a new set through onPicked and comes back down as
 * `picked`, while a ref gives callbacks the latest set. Saving checks both entries, waits for the
 * store and closes with true, the one case in which the entries are emptied.
 */
import { memo, type RefObject, useCallback, useMemo, useState } from "react";
import { useTranslation } from "react-i18next";
import { Pressable, StyleSheet, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { AboveKeyboard } from "@/components/AboveKeyboard";
import { AppText } from "@/components/AppText";
import { Icon } from "@/components/Icon";
import { IconButton } from "@/components/IconButton";
import { FlatList } from "@/components/lists";
import { Modal } from "@/components/Modal";
import { TextField } from "@/components/TextField";
import { TopBar } from "@/components/TopBar";
import { themedAlert } from "@/components/themedAlert";
import { useLatestState } from "@/components/useLatestState";
import { useWindowAnimation } from "@/components/useWindowAnimation";
import { useWriting, type Writing } from "@/components/useWriting";
import { reasonOf } from "@/i18n/reasonOf";
import { acquaintances } from "@/screens/contacts/people";
import { useContacts } from "@/store/contacts";
import { useDistribution } from "@/store/distribution";
import { type ThemePalette, useTheme } from "@/theme";
import type { Contact } from "@/types/contact";

interface NewListSheetProps {
  visible: boolean;
  onClose: () => void;
}

/** Names a list and picks its members. What was entered stays until the list is made. */
export function NewListSheet({ visible, onClose }: NewListSheetProps) {
  const animationType = useWindowAnimation("slide", visible);
  const name = useWriting();
  /** Orvel IDs, in the order in which they were picked. */
  const [picked, setPicked, latestPicked] = useLatestState<ReadonlySet<string>>(new Set());
  // The flag tells success from the X button. A close request of the modal itself calls the outer
  // onClose directly, and so keeps the entries just as the X does.
  const close = (isMade: boolean) => {
    if (isMade) {
      name.write("");
      // A new set and not a cleared one: React compares by identity, and a set emptied in place
      // would not cause a render.
      setPicked(new Set());
    }
    onClose();
  };
  return (
    <Modal
      visible={visible}
      animationType={animationType}
      statusBarTranslucent
      navigationBarTranslucent
      onRequestClose={onClose}
    >
      <Entries
        name={name}
        picked={picked}
        latestPicked={latestPicked}
        onPicked={setPicked}
        onClose={close}
      />
    </Modal>
  );
}

interface EntriesProps {
  name: Writing;
  picked: ReadonlySet<string>;
  /**
   * The same selection as `picked`, but readable in callbacks without their depending on it.
   */
  latestPicked: RefObject<ReadonlySet<string>>;
  onPicked: (picked: ReadonlySet<string>) => void;
  /**
   * True only after the store has made the list.
   */
  onClose: (isMade: boolean) => void;
}

function Entries({ name, picked, latestPicked, onPicked, onClose }: EntriesProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { top, bottom } = useSafeAreaInsets();
  const contacts = useContacts((s) => s.contacts);
  // The filter returns a new array at each call. Without the memo, every pick would hand the
  // FlatList what looks like new data.
  const offered = useMemo(() => acquaintances(contacts), [contacts]);
  const [isSaving, setSaving] = useState(false);
  // Reads the ref because a dependency on `picked` would make a new function at each pick, and
  // with it every shown Candidate would render again in spite of its memo.
  const toggle = useCallback(
    (id: string) => onPicked(toggled(latestPicked.current, id)),
    [onPicked, latestPicked],
  );

  const save = async () => {
    // A name made only of blanks is empty after trimming and counts as missing.
    const entered = name.current().trim();
    // A set is spread in the order of insertion, so the members are passed on in the order of
    // picking.
    const members = [...latestPicked.current];
    const alert = (key: "nameRequired" | "noMembers") =>
      themedAlert(translate(`distLists.${key}Title`), translate(`distLists.${key}Desc`));
    // With both entries missing, only the alert about the name appears. Both refusals return
    // before isSaving is set, so the button stays usable.
    if (!entered) return alert("nameRequired");
    if (members.length === 0) return alert("noMembers");
    // Disables the save button during the wait, so that another tap doesn't make a second list.
    setSaving(true);
    try {
      await useDistribution.getState().create(entered, members);
      // Stands after the await and inside the try: if creating fails, this is skipped, and the
      // sheet stays open with its entries for another attempt.
      onClose(true);
    } catch (error) {
      themedAlert(translate("common.error"), reasonOf(error));
    }
    // Reached after success and failure alike, since the catch doesn't throw again. Without it the
    // button would stay disabled.
    setSaving(false);
  };

  // `extraData` is what tells the FlatList of a pick: `offered` is still the same array then, and
  // the rows would keep their old marks.
  return (
    <AboveKeyboard style={[styles.page, { backgroundColor: t.bg }]}>
      <TopBar
        t={t}
        title={translate("distLists.newTitle")}
        style={{ paddingTop: top + 6 }}
        left={
          <IconButton
            t={t}
            icon="X"
            label={translate("distLists.cancelA11y")}
            onPress={() => onClose(false)}
          />
        }
        right={
          <Pressable
            role="button"
            aria-label={translate("distLists.saveA11y")}
            disabled={isSaving}
            onPress={() => void save()}
            style={({ pressed }) => [styles.save, (pressed || isSaving) && styles.dimmed]}
          >
            <AppText t={t} kind="strong" color={t.accent}>
              {translate("distLists.save")}
            </AppText>
          </Pressable>
        }
      />
      <TextField
        t={t}
        autoFocus
        {...name.field}
        placeholder={translate("distLists.namePlaceholder")}
        aria-label={translate("distLists.nameA11y")}
        style={styles.name}
      />
      <AppText t={t} kind="label" role="heading" style={styles.heading}>
        {translate("distLists.selectMembers")}
      </AppText>
      <FlatList
        data={offered}
        extraData={picked}
        keyExtractor={({ orvelId }) => orvelId}
        renderItem={({ item }) => (
          <Candidate t={t} contact={item} isPicked={picked.has(item.orvelId)} onToggle={toggle} />
        )}
        ListEmptyComponent={
          <AppText t={t} kind="secondary" style={styles.nobody}>
            {translate("distLists.noContacts")}
          </AppText>
        }
        style={styles.page}
        contentContainerStyle={{ paddingBottom: bottom + 16 }}
      />
    </AboveKeyboard>
  );
}

/**
 * Copies before changing, because the given set is the current state and may still be in use by
 * the last render.
 */
function toggled(picked: ReadonlySet<string>, id: string): ReadonlySet<string> {
  const next = new Set(picked);
  // delete() returns whether the ID was there. From {a, b}, toggling a gives {b}; toggling it
  // again gives {b, a}, so somebody picked anew moves to the end.
  if (!next.delete(id)) next.add(id);
  return next;
}

interface CandidateProps {
  t: ThemePalette;
  contact: Contact;
  isPicked: boolean;
  onToggle: (orvelId: string) => void;
}

/**
 * Thanks to the memo, a pick renders only the row whose isPicked has changed, as long as the other
 * props stay the same objects.
 */
const Candidate = memo(function Candidate({ t, contact, isPicked, onToggle }: CandidateProps) {
  const { t: translate } = useTranslation();
  // Only the first 8 characters of the ID are shown, but onToggle gets the whole ID, which is also
  // what the set holds.
  const { orvelId, name } = contact;
  return (
    <Pressable
      role="checkbox"
      aria-checked={isPicked}
      aria-label={translate(isPicked ? "distLists.deselectA11y" : "distLists.selectA11y", { name })}
      onPress={() => onToggle(orvelId)}
      style={({ pressed }) => [styles.candidate, pressed && { backgroundColor: t.surface2 }]}
    >
      <View
        style={[
          styles.mark,
          isPicked
            ? { backgroundColor: t.accent, borderColor: t.accent }
            : { borderColor: t.textFaint },
        ]}
      >
        {isPicked ? <Icon name="Check" size={15} strokeWidth={3} color={t.accentInk} /> : null}
      </View>
      <View style={styles.texts}>
        <AppText t={t} numberOfLines={1}>
          {name}
        </AppText>
        <AppText t={t} kind="mono" color={t.textDim} style={styles.id}>
          {`${orvelId.slice(0, 8)}…`}
        </AppText>
      </View>
    </Pressable>
  );
});

const styles = StyleSheet.create({
  page: { flex: 1 },
  save: { minWidth: 48, minHeight: 48, justifyContent: "center", paddingHorizontal: 12 },
  dimmed: { opacity: 0.5 },
  name: { margin: 16 },
  heading: { paddingHorizontal: 20, paddingBottom: 6 },
  nobody: { padding: 32, textAlign: "center" },
  candidate: {
    flexDirection: "row",
    alignItems: "center",
    gap: 14,
    minHeight: 60,
    paddingHorizontal: 20,
  },
  mark: {
    width: 24,
    height: 24,
    borderWidth: 2,
    borderRadius: 12,
    alignItems: "center",
    justifyContent: "center",
  },
  texts: { flex: 1 },
  id: { fontSize: 12, lineHeight: 16 },
});
