/*
 * Joins the call that runs in a group, or starts one if the group and the user's role permit it.
 * Refusals and a failed start both end in an alert, so the caller gets no result to check.
 */
import { MAX_OTHERS, startGroupCall } from "@/calls/group";
import { alertAfterWait, themedAlert } from "@/components/themedAlert";
import i18n from "@/i18n";
import { reasonOf } from "@/i18n/reasonOf";
import { useActiveCalls } from "@/store/activeCalls";
import { can } from "@/store/groups/roles";
import { useIdentity } from "@/store/identity";
import type { Group } from "@/types/group";

const refuse = (title: string, reason: string): void =>
  themedAlert(i18n.t(`groupCall.${title}`), i18n.t(`groupCall.${reason}`));

/** What the call button of a group's chat does. Everybody may join the call that runs there. */
export async function placeGroupCall(group: Group): Promise<void> {
  const { identity } = useIdentity.getState();
  if (!identity) return;
  const others = group.members.filter((orvelId) => orvelId !== identity.orvelId);
  // Anything but null skips the three checks below, which concern a new call.
  const isTalking = useActiveCalls.getState().getFresh(group.id, Date.now()) !== null;
  if (!isTalking) {
    if (!can(group, identity.orvelId, "call")) return refuse("adminOnlyTitle", "adminOnlyDetail");
    // The role is checked first, so a member who may not call hears of that even in a group
    // without others.
    if (others.length === 0) return refuse("noMembers", "noMembersDetail");
    if (others.length > MAX_OTHERS) return refuse("tooMany", "tooManyDetail");
  }
  const tell = alertAfterWait();
  try {
    await startGroupCall(identity, group);
  } catch (error) {
    tell(i18n.t("common.error"), reasonOf(error));
  }
}
