/*
 * Builds the actions that take the user out of a group or take somebody else out of it. Nothing
 * reaches the groups store before the destructive button is pressed, and a failure after that ends
 * in an alert. Leaving and dissolving share a wrapper that keeps the caller's ref in step.
 */
import type { RefObject } from "react";
import { useTranslation } from "react-i18next";
import { alertAfterWait, themedAlert } from "@/components/themedAlert";
import { reasonOf } from "@/i18n/reasonOf";
import { useGroups } from "@/store/groups";
import { useIdentity } from "@/store/identity";
import type { Group } from "@/types/group";

interface Question {
  title: string;
  text: string;
  answer: string;
  act: () => Promise<void>;
}

/**
 * Leaving a group, closing it for everybody, and removing others: each after a question. `isLeaving` is
 * set from the answer on.
 */
export function useRemoval(group: Group, isLeaving: RefObject<boolean>) {
  const { t: translate } = useTranslation();
  const { leaveGroup, dissolveGroup, removeMember } = useGroups.getState();
  const tell = alertAfterWait();
  const tellFailure = (error: unknown) => tell(translate("common.error"), reasonOf(error));

  // The title comes translated, since one of them needs a name filled in; text and answer are
  // keys.
  const ask = ({ title, text, answer, act }: Question) =>
    themedAlert(title, translate(text), [
      { text: translate("common.cancel"), style: "cancel" },
      {
        text: translate(answer),
        style: "destructive",
        // The promise is dropped here, so without this catch a rejection would go unhandled and
        // the user would hear nothing.
        onPress: () => void act().catch(tellFailure),
      },
    ]);
  const go = (work: (groupId: string) => Promise<void>) => async () => {
    isLeaving.current = true;
    try {
      await work(group.id);
    } catch (error) {
      // The user is still in the group, so the ref is lowered again; the error goes on to the
      // catch in ask.
      isLeaving.current = false;
      throw error;
    }
  };

  return {
    leave: () => {
      const isOwner = group.adminId === useIdentity.getState().identity?.orvelId;
      // Comes before the owner's case: a group marked as removed is deleted, never dissolved.
      if (group.removed) {
        ask({
          title: translate("groupAdmin.removedDelete"),
          text: "groupAdmin.removedBanner",
          answer: "common.delete",
          act: go(leaveGroup),
        });
      } else if (isOwner) {
        ask({
          title: translate("groupAdmin.dissolveGroupTitle"),
          text: "groupAdmin.dissolveGroupDesc",
          answer: "groupAdmin.dissolveAndDelete",
          act: go(dissolveGroup),
        });
      } else {
        ask({
          title: translate("groupAdmin.leaveGroupTitle"),
          text: "groupAdmin.leaveGroupDesc",
          answer: "groupAdmin.leaveAndDelete",
          act: go(leaveGroup),
        });
      }
    },
    removeMember: (orvelId: string, name: string) =>
      ask({
        title: translate("groupAdmin.removeMemberTitle", { name }),
        text: "groupAdmin.removeMemberDesc",
        answer: "common.delete",
        // Not wrapped in go, because the user stays in the group and the ref must not change.
        act: () => removeMember(group.id, orvelId),
      }),
  };
}
