import { primarySlotOf } from "@/db/local";
import type { AccountLeft } from "@/store/deleteProfiles";
import type { ProfileEntry } from "@/store/profiles";
import { whyLeft } from "./whyLeft";

/** What the phone has, and what the user has ticked so far. */
export interface DeletionFacts {
  activeSlotId: string;
  slotsList: readonly string[];
  profiles: readonly ProfileEntry[];
  ticked: readonly string[];
  newPrimary: string | null;
}

interface Named {
  slotId: string;
  name: string;
}

/** What is to be deleted. From the first try on it stays as it is, whatever becomes of the phone. */
export interface DeletionChoice {
  selected: readonly Named[];
  newPrimary: string | null;
  /** No other profile stays. */
  isEverything: boolean;
  hasOffers: boolean;
}

export interface Offer {
  active: Named;
  /** Others that can be deleted along. */
  others: readonly (Named & { isPrimary: boolean })[];
  /** For the first place, where the user has to say who takes it. */
  successors: readonly Named[];
  choice: DeletionChoice;
}

export function offerDeletion(facts: DeletionFacts): Offer {
  const { activeSlotId, profiles, ticked, newPrimary } = facts;
  const slots = facts.slotsList.length > 0 ? facts.slotsList : [activeSlotId];
  const primary = primarySlotOf(slots);
  const named = (slotId: string): Named => {
    const { displayName, orvelId } = profiles.find((one) => one.slotId === slotId) ?? {};
    return { slotId, name: displayName || orvelId || slotId };
  };
  const isListed = (slot: string) =>
    profiles.length === 0 || profiles.some(({ slotId }) => slotId === slot);

  const offered = slots.filter((slot) => slot !== activeSlotId && isListed(slot));
  const selected = [activeSlotId, ...offered.filter((slot) => ticked.includes(slot))];
  const left = slots.filter((slot) => !selected.includes(slot));
  const needsSuccessor = selected.includes(primary) && left.length > 1;
  return {
    active: named(activeSlotId),
    others: offered.map((slot) => ({ ...named(slot), isPrimary: slot === primary })),
    successors: needsSuccessor ? left.map(named) : [],
    choice: {
      selected: selected.map(named),
      newPrimary: needsSuccessor && newPrimary && left.includes(newPrimary) ? newPrimary : null,
      isEverything: left.length === 0,
      hasOffers: offered.length > 0,
    },
  };
}

/** The ending of a text's key: each says how much goes. */
export const scopeOf = ({ selected, isEverything }: DeletionChoice): "Many" | "" | "Profile" => {
  if (selected.length > 1) return "Many";
  return isEverything ? "" : "Profile";
};

export const namesOf = ({ selected }: DeletionChoice): string =>
  selected.map(({ name }) => name).join(", ");

export const listFailures = (
  { selected }: DeletionChoice,
  failed: readonly AccountLeft[],
): string =>
  failed
    .map(({ slotId, error }) => {
      const name = selected.find((one) => one.slotId === slotId)?.name ?? slotId;
      return `${name} (${whyLeft(error)})`;
    })
    .join("; ");
