/*
 * Leads the user through a deletion and runs it. The ticks and the step live in one progress
 * object, from which each render works out the offer anew until the first try freezes the choice.
 * `run` moves to "deleting" and starts the work, which ends either in `close` and an alert or in
 * the "error" step. The relay is resumed on closing and also after unmounting, once the last run
 * has ended.
 */
import { useEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { themedAlert } from "@/components/themedAlert";
import { type AccountLeft, deleteProfiles, resumeRelay } from "@/store/deleteProfiles";
import { useIdentity } from "@/store/identity";
import { useProfiles } from "@/store/profiles";
import { isDuress } from "@/store/shownData";
import { messageOf } from "@/utils/messageOf";
import { type DeletionChoice, offerDeletion } from "./choice";

export type DeletionStep =
  | "pick"
  | "pickPrimary"
  | "choose"
  | "removeInfo"
  | "confirm"
  | "deleting"
  | "error"
  | "wipeAnyway";

interface Progress {
  /** Null: the first one. */
  step: DeletionStep | null;
  /**
   * Slots ticked besides the active one, which is selected without a tick.
   */
  ticked: readonly string[];
  newPrimary: string | null;
  /** Of the first try. */
  tried: DeletionChoice | null;
  forever: boolean;
  /** Accounts that may still be on their relays. */
  failed: readonly AccountLeft[];
  /** Why it ended, where it wasn't for them. */
  reason: string;
}

const START: Progress = {
  step: null,
  ticked: [],
  newPrimary: null,
  tried: null,
  forever: true,
  failed: [],
  reason: "",
};

/** Where the user is on the way to a deletion, and the deletion itself. */
export function useDeletion(visible: boolean, onClose: () => void) {
  const { t: translate } = useTranslation();
  const activeSlotId = useIdentity((s) => s.activeSlotId);
  const slotsList = useIdentity((s) => s.slotsList);
  const profiles = useProfiles((s) => s.profiles);
  const [progress, setProgress] = useState(START);
  // Holds the latest run so that unmounting can wait for it. It begins as a resolved promise, so
  // there is something to wait on even if nothing was ever run.
  const running = useRef<Promise<void>>(Promise.resolve());
  const { ticked, newPrimary, tried } = progress;
  const offer = offerDeletion({ activeSlotId, slotsList, profiles, ticked, newPrimary });
  // After a first try the store may have lost some of the slots, so a retry uses the frozen choice
  // and not a fresh offer.
  const choice = tried ?? offer.choice;
  const step = progress.step ?? (choice.hasOffers ? "pick" : "choose");

  useEffect(() => {
    if (visible) void useProfiles.getState().hydrate();
  }, [visible]);
  useEffect(() => () => void running.current.then(resumeRelay), []); // its screen may go first

  // Merges into the latest state, so two changes in a row don't undo each other.
  const change = (part: Partial<Progress>) => setProgress((before) => ({ ...before, ...part }));
  const close = () => {
    setProgress(START);
    resumeRelay();
    onClose();
  };

  async function deleteChosen(forever: boolean): Promise<void> {
    // Remembered before the first await, to be compared with the mode that is in force when the
    // deletion ends.
    const wasDuress = isDuress();
    const isStillShown = () => isDuress() === wasDuress; // the decoy hears nothing of real profiles
    const slots = choice.selected.map(({ slotId }) => slotId);
    try {
      const outcome = await deleteProfiles({ slots, forever, newPrimary: choice.newPrimary });
      if (!isStillShown()) return;
      if (!outcome.ok) return change({ step: "error", failed: outcome.failed });
      // Read from the store afresh, because the values of the render that began the run are out of
      // date by now.
      const { identity, displayName } = useIdentity.getState();
      if (outcome.isLeft) {
        themedAlert(translate("common.error"), translate("deleteAccount.leftBody"));
      }
      close();
      if (!identity) return; // the app begins anew
      themedAlert(
        translate("deleteAccount.doneTitle"),
        translate("deleteAccount.doneBody", { name: displayName }),
      );
    } catch (error) {
      if (isStillShown()) change({ step: "error", failed: [], reason: messageOf(error) });
    }
  }

  const run = (forever: boolean) => {
    // The choice is kept in the same update that shows "deleting". `forever` is also handed over
    // directly, as the new state can't be read before the next render.
    change({ step: "deleting", tried: choice, forever });
    running.current = deleteChosen(forever);
  };
  // `step` comes after the spread and replaces the stored one, so callers never get null.
  return { ...progress, step, offer, choice, change, close, run };
}

export type Deletion = ReturnType<typeof useDeletion>;
