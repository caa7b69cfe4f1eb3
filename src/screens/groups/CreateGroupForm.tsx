/*
 * Collects a name, a look and members, and makes a group out of them. The text fields scroll as
 * the header of the contact list, and a tap on a row adds that contact to the chosen set or takes
 * it out. The button runs create, which checks the input, has the groups store make the group,
 * sends a first message into it and closes the form. If the group can't be made, the form stays
 * open with all that was entered.
 */
import { useCallback, useState } from "react";
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { AboveKeyboard } from "@/components/AboveKeyboard";
import { BackButton } from "@/components/BackButton";
import { EmptyState } from "@/components/EmptyState";
import { FieldLabel } from "@/components/FieldLabel";
import { FlatList } from "@/components/lists";
import { roomBelow } from "@/components/metrics";
import { PrimaryButton } from "@/components/PrimaryButton";
import { TextField } from "@/components/TextField";
import { TopBar } from "@/components/TopBar";
import { themedAlert } from "@/components/themedAlert";
import { useAcquaintances } from "@/components/useAcquaintances";
import { useLargeText } from "@/components/useLargeText";
import { useLatestState } from "@/components/useLatestState";
import { useWriting } from "@/components/useWriting";
import { sendGroupMessage } from "@/socket/groups/send";
import { useGroups } from "@/store/groups";
import { isNameTooLong } from "@/store/groups/name";
import { useIdentity } from "@/store/identity";
import { useTheme } from "@/theme";
import { GROUP_COLORS, LookFields } from "./create/LookFields";
import { MemberRow } from "./create/MemberRow";

/**
 * The selection at the start, shared by all openings of the form. It must not be changed in place,
 * or the next form would begin with somebody chosen.
 */
const NO_ONE: ReadonlySet<string> = new Set();

/** Takes the place of the groups tab while a group is made. */
export function CreateGroupForm({ onClose }: { onClose: () => void }) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { bottom } = useSafeAreaInsets();
  const isLarge = useLargeText();
  const contacts = useAcquaintances();
  const name = useWriting();
  const [color, setColor] = useState<string>(GROUP_COLORS[0]);
  const [avatar, setAvatar] = useState<string | null>(null);
  // The rendered set draws the rows and the count, while the ref gives callbacks the selection at
  // the time they run.
  const [chosen, setChosen, latestChosen] = useLatestState(NO_ONE);
  const [isBusy, setBusy] = useState(false);
  // Reads the selection through the ref and so doesn't depend on chosen. It stays the same
  // function when a row is tapped, and rows that compare their props needn't redraw because of it.
  const toggle = useCallback(
    (orvelId: string) => {
      // A copy, since React takes a set that was changed in place for the same state and wouldn't
      // render.
      const next = new Set(latestChosen.current);
      // The delete returns true if the id was there, which makes this the removal. With A and B
      // chosen, a tap on B leaves A, and another tap finds nothing to delete and adds B again.
      if (!next.delete(orvelId)) next.add(orvelId);
      setChosen(next);
    },
    [setChosen, latestChosen],
  );

  // The checks run in the order of the form, and only the first that fails is told. None of them
  // sets the busy state, so the button stays usable after a complaint.
  const create = async () => {
    const { identity } = useIdentity.getState();
    // Trimmed before the checks, so a name of spaces counts as empty and the length is that of the
    // name which is stored.
    const wanted = name.current().trim();
    const contactIds = latestChosen.current;
    const complain = (key: string) => themedAlert(translate("common.error"), translate(key));
    if (!wanted) return complain("groups.errorCreateName");
    if (isNameTooLong(wanted)) return complain("groups.errorNameTooLong");
    if (contactIds.size === 0) return complain("groups.errorCreateMembers");
    // Without an identity there is no id to put among the members, and nothing is told.
    if (!identity) return;
    setBusy(true);
    try {
      // The user isn't among the contacts and has to be added here. The check above counts only
      // the contacts, so a group starts with at least two ids.
      const members = [identity.orvelId, ...contactIds];
      const group = await useGroups.getState().createGroup(wanted, members, color, avatar);
      const plaintext = translate("groups.createdMessage", { name: wanted });
      // Not awaited, and with its own catch: the group exists by now, so a failed greeting must
      // neither hold the form open nor be told as a failure to create.
      void sendGroupMessage({ identity, groupId: group.id, plaintext }).catch(() => {});
      onClose();
      themedAlert(
        translate("groups.createdSuccess"),
        translate("groups.createdSuccessDesc", { name: wanted }),
      );
    } catch {
      // Only a failure makes the button usable again. After a success it stays disabled, as the
      // form is closing and a second press would make a second group.
      setBusy(false);
      complain("groups.errorCreate");
    }
  };

  // Kept as an element. A component defined in here would be a new type on each render, and React
  // would mount the name field anew and drop its focus.
  const fields = (
    <View style={styles.fields}>
      <TextField
        t={t}
        label={translate("groups.nameLabel")}
        placeholder={isLarge ? undefined : translate("groups.namePlaceholder")}
        {...name.field}
      />
      <LookFields
        name={name.text.trim()}
        color={color}
        onColor={setColor}
        avatar={avatar}
        onAvatar={setAvatar}
      />
      <FieldLabel t={t} text={translate("groups.membersLabel", { count: chosen.size })} />
    </View>
  );
  // The contacts don't change when one is chosen, so extraData hands the list the new set as the
  // reason to draw its rows again.
  return (
    <AboveKeyboard style={styles.page}>
      <TopBar
        t={t}
        title={translate("groups.newGroup")}
        left={<BackButton t={t} onPress={onClose} />}
      />
      <FlatList
        data={contacts}
        extraData={chosen}
        keyExtractor={({ orvelId }) => orvelId}
        ListHeaderComponent={fields}
        ListEmptyComponent={
          <EmptyState t={t} icon="Users" title={translate("groups.emptyContactsDesc")} />
        }
        renderItem={({ item }) => (
          <MemberRow t={t} contact={item} isChosen={chosen.has(item.orvelId)} onToggle={toggle} />
        )}
        style={styles.page}
      />
      <View style={[styles.footer, { paddingBottom: roomBelow(bottom) }]}>
        <PrimaryButton
          t={t}
          label={translate("groups.createGroup")}
          disabled={isBusy}
          onPress={() => void create()}
        />
      </View>
    </AboveKeyboard>
  );
}

const styles = StyleSheet.create({
  page: { flex: 1 },
  fields: { gap: 14, padding: 16 },
  footer: { paddingHorizontal: 16, paddingTop: 10 },
});
