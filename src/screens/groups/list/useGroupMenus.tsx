/*
 * Keeps which group or invitation has its menu open and builds both menus. A caller renders `menu`
 * and opens it by passing a group to `openGroup` or `openInvitation`; closing sets the state back
 * to null. Deleting asks for confirmation first, while accepting and declining start at once.
 * Errors from these actions end in `tellFailure`.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { FloatingMenu, type FloatingMenuItem } from "@/components/FloatingMenu";
import { Icon } from "@/components/Icon";
import { alertAfterWait, themedAlert } from "@/components/themedAlert";
import { reasonOf } from "@/i18n/reasonOf";
import { useGroups } from "@/store/groups";
import { isVouchedFor } from "@/store/groups/vouching";
import { useTheme } from "@/theme";
import type { Group } from "@/types/group";

/** What can be done with a group, and with an invitation, without opening it. */
export function useGroupMenus() {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const [group, setGroup] = useState<Group | null>(null);
  const [invitation, setInvitation] = useState<Group | null>(null);
  // Taken from the store without subscribing, so a change to the groups alone doesn't redraw
  // whoever uses this hook.
  const { leaveGroup, acceptGroupInvite } = useGroups.getState();
  const tell = alertAfterWait();
  const tellFailure = (error: unknown) => tell(translate("common.error"), reasonOf(error));

  const confirmDeletion = ({ id, name }: Group) =>
    themedAlert(name, translate("groups.deleteGroupConfirm"), [
      { text: translate("common.cancel"), style: "cancel" },
      {
        text: translate("groups.leaveGroup"),
        style: "destructive",
        onPress: () => void leaveGroup(id).catch(tellFailure),
      },
    ]);

  /** A stranger can make hundreds of groups. */
  const itemsForAll = ({ adminId }: Group): FloatingMenuItem[] => {
    // Taken when the menu's items are built. The label's count and the later deletion use this
    // same list, so a group that arrives afterwards isn't deleted unannounced. Joined groups and
    // invitations both count, including the one whose menu is open.
    const all = useGroups.getState().groups.filter((other) => other.adminId === adminId);
    // Without the check for `adminId`, groups that lack an owner would match one another and be
    // offered as one person's. With fewer than two, the single entry is enough.
    if (!adminId || all.length < 2 || isVouchedFor({ adminId }, null)) return [];
    const deleteAll = async () => {
      // Leaves one group after another, and the first failure ends the loop: if the second of
      // three fails, the first is gone, the third remains, and one error is told.
      for (const { id } of all) await leaveGroup(id);
    };
    const label = translate("groups.deleteAllOfPerson", { count: all.length });
    const confirm = () =>
      themedAlert(label, translate("groups.deleteAllOfPersonConfirm"), [
        { text: translate("common.cancel"), style: "cancel" },
        {
          text: translate("common.delete"),
          style: "destructive",
          onPress: () => void deleteAll().catch(tellFailure),
        },
      ]);
    return [
      {
        key: "delete all",
        icon: <Icon name="Trash" size={20} color={t.danger} />,
        label,
        danger: true,
        onPress: confirm,
      },
    ];
  };

  const menu = (
    <>
      <FloatingMenu
        t={t}
        visible={group !== null}
        onClose={() => setGroup(null)}
        title={group?.name}
        items={
          group
            ? [
                {
                  key: "delete",
                  icon: <Icon name="Trash" size={20} color={t.danger} />,
                  label: translate("groups.leaveGroup"),
                  danger: true,
                  // Leads to the question in `confirmDeletion`, and nothing is left before that is
                  // answered.
                  onPress: () => confirmDeletion(group),
                },
                ...itemsForAll(group),
              ]
            : []
        }
      />
      <FloatingMenu
        t={t}
        visible={invitation !== null}
        onClose={() => setInvitation(null)}
        title={invitation?.name}
        subtitle={translate("groups.inviteBadge")}
        items={
          invitation
            ? [
                {
                  key: "accept",
                  icon: <Icon name="Check" size={20} color={t.text} />,
                  label: translate("groups.acceptInvite"),
                  onPress: () => void acceptGroupInvite(invitation.id).catch(tellFailure),
                },
                {
                  key: "decline",
                  icon: <Icon name="X" size={20} color={t.danger} />,
                  label: translate("groups.declineInvite"),
                  danger: true,
                  // Declining is the same call as leaving a group, but without a question before
                  // it.
                  onPress: () => void leaveGroup(invitation.id).catch(tellFailure),
                },
                ...itemsForAll(invitation),
              ]
            : []
        }
      />
    </>
  );
  // React keeps state setters the same between renders, so callers can list them as dependencies
  // of an effect without running it again.
  return { menu, openGroup: setGroup, openInvitation: setInvitation };
}
