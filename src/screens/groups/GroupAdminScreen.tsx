/*
 * Puts together the settings page of one group from sections that depend on the rights of the
 * user. The screen resolves the group it was opened with to a current one, derives the rights and
 * the removal actions from that, and hands them down. The switches write to the groups store and
 * keep no state of their own; their position is read from the group.
 */
import { useRef } from "react";
import { useTranslation } from "react-i18next";
import { Icon } from "@/components/Icon";
import { Page } from "@/components/Page";
import { Row } from "@/components/Row";
import { PageSections, Section } from "@/components/Section";
import { Toggle } from "@/components/Toggle";
import { useGroups } from "@/store/groups";
import { effectivePermissions } from "@/store/groups/roles";
import { useTheme } from "@/theme";
import type { Group, GroupRight } from "@/types/group";
import { GroupHeader } from "./admin/GroupHeader";
import { InviteSection } from "./admin/InviteSection";
import { MembersSection } from "./admin/MembersSection";
import { MuteRow } from "./admin/MuteRow";
import { useGroupRights } from "./admin/useGroupRights";
import { useRemoval } from "./admin/useRemoval";
import { useOpenGroup } from "./useOpenGroup";

interface GroupAdminScreenProps {
  /**
   * The group as it was when the page was opened. The sections get the result of useOpenGroup
   * instead.
   */
  group: Group;
  onBack: () => void;
  onOpenPosts: () => void;
}

/** What a group is called, who belongs to it, and who may do what. */
export function GroupAdminScreen({ group: opened, onBack, onOpenPosts }: GroupAdminScreenProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  // Shared by useOpenGroup and useRemoval, so both must get this same ref. Being a ref, it can
  // change without a render, and its new value can be read at once.
  const isLeaving = useRef(false);
  const group = useOpenGroup(opened, onBack, isLeaving);
  // Decides which sections appear: posts need mayPost, the permissions need the owner, and the
  // invitation needs mayShareLink. Members, muting and the last section are there for everyone.
  const rights = useGroupRights(group);
  // Gives both ways out, removing a member and leaving. The last row calls leave in either case; a
  // group that is marked as removed only changes its label.
  const removal = useRemoval(group, isLeaving);
  return (
    <Page t={t} title={translate("groupAdmin.title")} onBack={onBack}>
      <GroupHeader group={group} mayEdit={rights.mayEditInfo} />
      <PageSections>
        <MembersSection group={group} rights={rights} onRemove={removal.removeMember} />
        {rights.mayPost ? (
          <Section t={t} label={translate("groupPosts.adminSection")}>
            <Row
              t={t}
              noBorder
              icon={<Icon name="Broadcast" color={t.textDim} />}
              label={translate("groupPosts.entryLabel")}
              sub={translate("groupPosts.entrySub")}
              onPress={onOpenPosts}
            />
          </Section>
        ) : null}
        <Section t={t} label={translate("contactDetail.notificationsTitle")}>
          <MuteRow groupId={group.id} />
        </Section>
        {rights.isOwner ? <PermissionsSection group={group} /> : null}
        {rights.mayShareLink ? <InviteSection group={group} /> : null}
        <Section t={t} label={translate("groupAdmin.dangerZone")}>
          <Row
            t={t}
            danger
            noBorder
            icon={<Icon name="Trash" color={t.danger} />}
            label={translate(group.removed ? "groupAdmin.removedDelete" : "groupAdmin.deleteGroup")}
            onPress={removal.leave}
          />
        </Section>
      </PageSections>
    </Page>
  );
}

/** The keys of their names and explanations, in the order of the page. */
const SWITCHES: Record<GroupRight, readonly [label: string, sub: string]> = {
  whoCanInvite: ["groupAdmin.adminOnlyInviteLabel", "groupAdmin.adminOnlyInviteSub"],
  whoCanCall: ["groupAdmin.permCallLabel", "groupAdmin.permCallSub"],
  whoCanSend: ["groupAdmin.permSendLabel", "groupAdmin.permSendSub"],
  whoCanEditInfo: ["groupAdmin.permEditLabel", "groupAdmin.permEditSub"],
};

/**
 * A switch that is on means that the right is kept to admins. Turning on the one for calls writes
 * whoCanCall as "admins", and turning it off writes "everyone"; the other rights aren't part of
 * the call.
 */
function PermissionsSection({ group }: { group: Group }) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  // Read from here and not from the group itself, so that the switches show the permissions in
  // effect.
  const permissions = effectivePermissions(group);
  // Taken without a subscription, since only the action is needed. A new value comes back through
  // the group prop.
  const { setGroupPermission } = useGroups.getState();
  // The keys come in the order in which SWITCHES is written, and its Record type demands an entry
  // for every GroupRight. The cast is needed because Object.keys is typed as plain strings.
  const rights = Object.keys(SWITCHES) as GroupRight[];
  // The last row, at index 3 of four, goes without a border. A failed change is swallowed, and the
  // switch goes on showing what the group says.
  return (
    <Section t={t} label={translate("groupAdmin.permissionsSection")}>
      {rights.map((right, at) => (
        <Toggle
          key={right}
          t={t}
          label={translate(SWITCHES[right][0])}
          sub={translate(SWITCHES[right][1])}
          value={permissions[right] === "admins"}
          onChange={(isOn) =>
            void setGroupPermission(group.id, { [right]: isOn ? "admins" : "everyone" }).catch(
              () => {},
            )
          }
          noBorder={at === rights.length - 1}
        />
      ))}
    </Section>
  );
}
