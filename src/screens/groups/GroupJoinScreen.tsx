/*
 * Shows the group that an invite link names and offers the one step that makes sense next. A group
 * that is already in the store can be opened, an owner who is an acquaintance can be asked, and
 * any other owner has to be added first. Asking means sending the owner a text message in a fixed
 * form; nothing here changes the list of groups. Both stores are subscribed to, so the page moves
 * to another step by itself when the group or the contact arrives.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Card } from "@/components/Card";
import { Icon } from "@/components/Icon";
import { Page } from "@/components/Page";
import { PrimaryButton } from "@/components/PrimaryButton";
import { alertAfterWait } from "@/components/themedAlert";
import type { ParsedGroupInvite } from "@/net/inviteLinks";
import { sendText } from "@/socket/sendText";
import { isAcquaintance, useContacts } from "@/store/contacts";
import { useGroups } from "@/store/groups";
import { useIdentity } from "@/store/identity";
import { useTheme } from "@/theme";
import type { Group } from "@/types/group";

/**
 * The ids and the name come from the link. The name is shown as the link gives it, even if the
 * group is in the store under another one.
 */
interface GroupJoinScreenProps extends ParsedGroupInvite {
  onBack: () => void;
  onOpenGroup: (group: Group) => void;
  onAddContact: () => void;
}

/**
 * For an owner without a name to show. Of an id with 20 characters the first 16 appear, followed
 * by an ellipsis; the branch for adding the owner shows it in full.
 */
const SHOWN_ID_LENGTH = 16;

/** Where the link to a group leads. Only somebody in the group can add the user. */
export function GroupJoinScreen(props: GroupJoinScreenProps) {
  const { groupId, groupName, adminId, onBack, onOpenGroup, onAddContact } = props;
  // The accent has to be a hex colour of six digits, because the disc appends 1a to it as the
  // alpha: 26 of 255, about a tenth.
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  // Undefined as long as the user isn't in the group, which is what the branches below test.
  const group = useGroups((s) => s.groups.find(({ id }) => id === groupId));
  const known = useContacts((s) => s.get(adminId));
  // Being in the store isn't enough. Someone known only from a group, or deleted and blocked, has
  // an entry or none, but is no acquaintance and can't be asked.
  const owner = known && isAcquaintance(known) ? known : null;
  const [isSending, setSending] = useState(false);
  const admin = owner?.name ?? `${adminId.slice(0, SHOWN_ID_LENGTH)}…`;

  // The request is an ordinary text to the owner. For the group group_abcdefghi with the name
  // Hikers it reads [join_request:group_abcdefghi:Hikers], so a change to this form has to be
  // matched by whatever reads it.
  const ask = async () => {
    const { identity } = useIdentity.getState();
    // The button for asking is drawn only with an owner, but the check is also what lets the
    // compiler accept owner as a contact below.
    if (!identity || !owner) return;
    // Obtained before the sending starts, because its result reports the outcome after the wait.
    // Success and failure both go through it.
    const tell = alertAfterWait();
    setSending(true);
    try {
      const text = `[join_request:${groupId}:${groupName}]`;
      await sendText({ identity, contact: owner, text });
      tell(
        translate("groupJoin.requestSentTitle"),
        translate("groupJoin.requestSentDesc", { admin }),
        [{ text: translate("common.ok"), onPress: onBack }],
      );
    } catch {
      // The page stays open, so the user can try again. After a success, OK leads back.
      tell(translate("groupJoin.requestErrorTitle"), translate("groupJoin.requestErrorDesc"));
    } finally {
      // Runs after either outcome; without it a failed request would leave the button disabled.
      setSending(false);
    }
  };

  // Membership is tested before the owner, so somebody who is already in the group is never
  // offered a request, even if the owner is a contact.
  return (
    <Page t={t} title={translate("groupJoin.title")} onBack={onBack}>
      <View style={styles.head}>
        <View style={[styles.disc, { backgroundColor: `${t.accent}1a` }]}>
          <Icon name="Users" size={44} color={t.accent} />
        </View>
        <AppText t={t} kind="title" style={styles.centred}>
          {groupName}
        </AppText>
        <AppText t={t} kind="label" color={t.accent} style={styles.centred}>
          {translate("groupJoin.e2eeBadge")}
        </AppText>
      </View>
      <Card t={t}>
        <AppText t={t} kind="label">
          {translate("groupJoin.adminLabel").toUpperCase()}
        </AppText>
        <AppText t={t}>{admin}</AppText>
      </Card>
      {group ? (
        <>
          <AppText t={t} color={t.textDim}>
            {translate("groupJoin.alreadyMember")}
          </AppText>
          <PrimaryButton
            t={t}
            label={translate("groupJoin.openGroup")}
            onPress={() => onOpenGroup(group)}
          />
        </>
      ) : owner ? (
        <>
          <AppText t={t} color={t.textDim}>
            {translate("groupJoin.requestDesc", { admin })}
          </AppText>
          <PrimaryButton
            t={t}
            label={translate(isSending ? "groupJoin.requesting" : "groupJoin.requestBtn")}
            disabled={isSending}
            onPress={() => void ask()}
          />
        </>
      ) : (
        <>
          <AppText t={t} color={t.textDim}>
            {translate("groupJoin.needAdminContact")}
          </AppText>
          <Card t={t}>
            <AppText t={t} kind="label">
              {translate("groupJoin.adminIdLabel").toUpperCase()}
            </AppText>
            <AppText t={t} kind="mono" selectable>
              {adminId}
            </AppText>
          </Card>
          <PrimaryButton t={t} label={translate("groupJoin.addAdminBtn")} onPress={onAddContact} />
        </>
      )}
    </Page>
  );
}

const styles = StyleSheet.create({
  head: { alignItems: "center", gap: 12, paddingVertical: 12 },
  disc: { width: 88, height: 88, borderRadius: 44, alignItems: "center", justifyContent: "center" },
  centred: { textAlign: "center" },
});
