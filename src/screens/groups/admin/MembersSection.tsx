/*
 * Lists a group's members with their roles, and lets those with the right change roles, remove
 * people or add contacts. A row's menu button puts that member into the section's state, which
 * opens the one menu shared by all rows. Role changes and additions go to the groups store from
 * here, while a removal is passed up to the caller. The rights decide what is offered, and the
 * list itself follows the group prop.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { Pressable, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Avatar } from "@/components/Avatar";
import { ContactPickerSheet } from "@/components/ContactPickerSheet";
import { FloatingMenu, type FloatingMenuItem } from "@/components/FloatingMenu";
import { Icon } from "@/components/Icon";
import { IconButton } from "@/components/IconButton";
import { Row } from "@/components/Row";
import { Section } from "@/components/Section";
import { alertAfterWait } from "@/components/themedAlert";
import { useAcquaintances } from "@/components/useAcquaintances";
import { reasonOf } from "@/i18n/reasonOf";
import { useContacts } from "@/store/contacts";
import { useGroups } from "@/store/groups";
import { type GroupRole, resolveRole } from "@/store/groups/roles";
import { useIdentity } from "@/store/identity";
import { useTheme } from "@/theme";
import type { Group } from "@/types/group";
import type { GroupRights } from "./useGroupRights";

/**
 * Typed as a full record, so a role added to GroupRole without a key here fails to compile.
 */
const ROLE_KEYS: Record<GroupRole, string> = {
  owner: "groupAdmin.roleOwner",
  admin: "groupAdmin.roleAdmin",
  mod: "groupAdmin.roleMod",
  member: "groupAdmin.roleMember",
};
/** More rows come with a tap: a large group has 1,024. */
const FIRST_ROWS = 50;

interface MembersSectionProps {
  group: Group;
  rights: GroupRights;
  /**
   * Receives the name as the row showed it, which may be a shortened id if the person is not a
   * contact.
   */
  onRemove: (orvelId: string, name: string) => void;
}

export function MembersSection({ group, rights, onRemove }: MembersSectionProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  // Holds the member whose menu is open, or null when it is closed. The name is kept with the id
  // because the row has already worked it out from the contacts.
  const [selected, setSelected] = useState<{ id: string; name: string } | null>(null);
  const [isAdding, setAdding] = useState(false);
  // Grows by 200 with each tap. With 1,024 members the button first reads +974, then +774, and
  // after five taps the limit is 1,050 and the button disappears.
  const [rows, setRows] = useState(FIRST_ROWS);
  const { members } = group;
  // The label counts all members, not just the rows drawn. A row gets a menu only if that menu
  // would have something in it: the owner can set roles, others need the right to remove this very
  // member, and your own row has none.
  return (
    <Section t={t} label={translate("groupAdmin.membersSection", { count: members.length })}>
      {members.slice(0, rows).map((id) => (
        <MemberRow
          key={id}
          id={id}
          role={resolveRole(group, id)}
          isSelf={id === rights.ownId}
          onMenu={
            id !== rights.ownId && (rights.isOwner || rights.mayRemove(id))
              ? (name) => setSelected({ id, name })
              : undefined
          }
        />
      ))}
      {members.length > rows ? (
        <Pressable role="button" onPress={() => setRows(rows + 200)} style={styles.more}>
          <AppText t={t} color={t.accent}>
            {`+${members.length - rows}`}
          </AppText>
        </Pressable>
      ) : null}
      {rights.mayAdd ? (
        <Row
          t={t}
          noBorder
          icon={<Icon name="Plus" color={t.accent} />}
          label={translate("groupAdmin.addMember")}
          sub={translate("groupAdmin.fromContacts")}
          onPress={() => setAdding(true)}
        />
      ) : null}
      <MemberMenu
        group={group}
        member={selected}
        rights={rights}
        onClose={() => setSelected(null)}
        onRemove={onRemove}
      />
      <AddMember group={group} visible={isAdding} onClose={() => setAdding(false)} />
    </Section>
  );
}

interface MemberRowProps {
  id: string;
  role: GroupRole;
  isSelf: boolean;
  /**
   * Left out when there is nothing to manage, and the row then draws no button.
   */
  onMenu?: (name: string) => void;
}

const SHOWN_ID_LENGTH = 16;

/**
 * Draws one member from whatever is known: your own identity, a saved contact, or the bare id.
 * Somebody who is not a contact still gets a steady avatar, because its seed falls back to the id.
 */
function MemberRow({ id, role, isSelf, onMenu }: MemberRowProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const contact = useContacts((s) => s.get(id));
  // For other people the selector gives null every time, so a change to your own identity redraws
  // your row and not the whole list.
  const own = useIdentity((s) => (isSelf ? s : null));
  // Without a contact the first 8 characters of the id stand in for the name: "abcdefghijkl"
  // becomes "abcdefgh…". The line below the name shows up to 16, so two such people are easier to
  // tell apart.
  const name = isSelf ? translate("groupAdmin.youLabel") : (contact?.name ?? `${id.slice(0, 8)}…`);
  return (
    <View style={[styles.row, { borderBottomColor: t.divider }]}>
      <Avatar
        t={t}
        size={40}
        name={name}
        photoUri={own?.avatarImage ?? contact?.avatarImage}
        color={own?.avatarColor ?? (contact ? contact.color : t.surface3)}
        seed={own?.identity?.publicKeyB64 ?? contact?.publicKeyB64 ?? id}
      />
      <View style={styles.texts}>
        <AppText t={t} numberOfLines={1}>
          {name}
        </AppText>
        <View style={styles.about}>
          <AppText t={t} kind="mono" color={t.textDim} numberOfLines={1} style={styles.id}>
            {isSelf ? translate("groupAdmin.youTag") : `${id.slice(0, SHOWN_ID_LENGTH)}…`}
          </AppText>
          <View style={[styles.role, { borderColor: role === "member" ? t.border : t.accent }]}>
            <AppText t={t} kind="caption" color={role === "member" ? t.textDim : t.accent}>
              {translate(ROLE_KEYS[role])}
            </AppText>
          </View>
        </View>
      </View>
      {onMenu ? (
        <IconButton
          t={t}
          icon="MoreVertical"
          label={translate("groupAdmin.manageMember")}
          onPress={() => onMenu(name)}
        />
      ) : null}
    </View>
  );
}

interface MemberMenuProps {
  group: Group;
  member: { id: string; name: string } | null;
  rights: GroupRights;
  onClose: () => void;
  onRemove: (orvelId: string, name: string) => void;
}

/**
 * The order here is the order in the menu. The const assertion keeps the roles and icon names as
 * literal types, which a plain array would widen to string. Owner is not among them, so the menu
 * can't hand a group over.
 */
const NEW_ROLES = [
  ["admin", "groupAdmin.makeAdmin", "Crown"],
  ["mod", "groupAdmin.makeModerator", "Shield"],
  ["member", "groupAdmin.makeMember", "User"],
] as const;

/**
 * Builds its items from two separate rights: the owner gets the role changes, and whoever may
 * remove this member gets the removal. It stays mounted with member null while closed, so
 * everything below has to cope with that.
 */
function MemberMenu({ group, member, rights, onClose, onRemove }: MemberMenuProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { setMemberRole } = useGroups.getState();
  const tell = alertAfterWait();
  const tellFailure = (error: unknown) => tell(translate("common.error"), reasonOf(error));
  // With nobody selected the fallback merely fills the subtitle of a hidden menu.
  const role = member ? resolveRole(group, member.id) : "member";
  const items: FloatingMenuItem[] = [];
  if (member && rights.isOwner) {
    for (const [newRole, key, icon] of NEW_ROLES) {
      // The role already held is skipped: a mod is offered admin and member, but not mod again.
      if (newRole === role) continue;
      items.push({
        key: newRole,
        icon: <Icon name={icon} size={20} color={t.text} />,
        label: translate(key),
        onPress: () => void setMemberRole(group.id, member.id, newRole).catch(tellFailure),
      });
    }
  }
  // Not tied to ownership, so somebody who isn't the owner may see a menu with this single item.
  if (member && rights.mayRemove(member.id)) {
    items.push({
      key: "remove",
      icon: <Icon name="Trash" size={20} color={t.danger} />,
      label: translate("groupAdmin.removeFromGroup"),
      danger: true,
      // Nothing is removed at this point; the caller gets the id and name and carries it out.
      onPress: () => onRemove(member.id, member.name),
    });
  }
  // Visibility hangs on member alone, so onClose must set it back to null or the menu would stay
  // open.
  return (
    <FloatingMenu
      t={t}
      visible={member !== null}
      onClose={onClose}
      title={member?.name}
      subtitle={translate(ROLE_KEYS[role])}
      items={items}
    />
  );
}

interface AddMemberProps {
  group: Group;
  visible: boolean;
  onClose: () => void;
}

function AddMember({ group, visible, onClose }: AddMemberProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  // Comes from a hook, so it is read on each render even while the sheet is hidden.
  const contacts = useAcquaintances();
  // The sheet closes at once and the adding goes on behind it. A failure is therefore told in an
  // alert, and success shows as a new row when the group prop changes. The alert function is
  // obtained before the wait starts, not inside the catch.
  const add = async (orvelId: string) => {
    onClose();
    const tell = alertAfterWait();
    try {
      await useGroups.getState().addMember(group.id, orvelId);
    } catch (error) {
      tell(translate("common.error"), reasonOf(error));
    }
  };
  // People already in the group are filtered out on each render, so somebody who has just been
  // added is no longer offered.
  return (
    <ContactPickerSheet
      t={t}
      visible={visible}
      contacts={contacts.filter(({ orvelId }) => !group.members.includes(orvelId))}
      title={`${translate("groupAdmin.addMemberTitle")} · ${translate("groupAdmin.fromContacts")}`}
      emptyText={translate("groupAdmin.noContactsDesc")}
      onClose={onClose}
      onPick={({ orvelId }) => void add(orvelId)}
    />
  );
}

const styles = StyleSheet.create({
  row: {
    flexDirection: "row",
    alignItems: "center",
    gap: 12,
    minHeight: 64,
    paddingVertical: 8,
    paddingLeft: 16,
    paddingRight: 12,
    borderBottomWidth: 1,
  },
  texts: { flex: 1, gap: 2 },
  about: { flexDirection: "row", flexWrap: "wrap", alignItems: "center", columnGap: 8 },
  id: { flexShrink: 1, fontSize: 11, lineHeight: 15 },
  role: { borderWidth: 1, borderRadius: 8, paddingHorizontal: 6 },
  more: { minHeight: 48, alignItems: "center", justifyContent: "center" },
});
