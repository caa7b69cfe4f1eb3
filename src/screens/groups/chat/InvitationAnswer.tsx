/*
 * Offers the two answers to a group invitation. Both buttons go through one helper, which sets the
 * caller's ref, calls the groups store and shows an alert on failure. Success changes nothing
 * here, as the component has no state of its own.
 */
import type { RefObject } from "react";
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { ButtonRow } from "@/components/ButtonRow";
import { GhostButton } from "@/components/GhostButton";
import { PrimaryButton } from "@/components/PrimaryButton";
import { alertAfterWait } from "@/components/themedAlert";
import { reasonOf } from "@/i18n/reasonOf";
import { useGroups } from "@/store/groups";
import type { ThemePalette } from "@/theme";

interface InvitationAnswerProps {
  t: ThemePalette;
  groupId: string;
  /** Set from the refusal on. */
  isLeaving: RefObject<boolean>;
}

/** In place of the field: until then nothing shows of what others write there, answers included. */
export function InvitationAnswer({ t, groupId, isLeaving }: InvitationAnswerProps) {
  const { t: translate } = useTranslation();
  const { acceptGroupInvite, leaveGroup } = useGroups.getState();
  // Makes the handler for a button; leaves says whether this answer takes the user out of the
  // group.
  const answer = (work: (id: string) => Promise<void>, leaves: boolean) => () => {
    const tell = alertAfterWait();
    // Written before the store is called, so the ref is already right while the work runs.
    isLeaving.current = leaves;
    work(groupId).catch((error: unknown) => {
      // A refusal that failed leaves the group in place, so it must no longer count as leaving.
      isLeaving.current = false;
      tell(translate("common.error"), reasonOf(error));
    });
  };
  return (
    <View style={styles.answer}>
      <AppText t={t} kind="secondary" style={styles.centred}>
        {translate("groups.inviteSubtitle")}
      </AppText>
      <ButtonRow>
        <PrimaryButton
          t={t}
          label={translate("chat.groupInviteAccept")}
          onPress={answer(acceptGroupInvite, false)}
        />
        <GhostButton
          t={t}
          label={translate("chat.groupInviteDecline")}
          onPress={answer(leaveGroup, true)}
        />
      </ButtonRow>
    </View>
  );
}

const styles = StyleSheet.create({
  answer: { gap: 12, paddingHorizontal: 16, paddingTop: 12 },
  centred: { textAlign: "center" },
});
