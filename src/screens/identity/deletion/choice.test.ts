/*
 * Checks the pure rules of a deletion without rendering anything: which slots are offered, which
 * are selected, who may take the first place and how the scope is worded. Slots are single
 * letters, so a whole list fits into a short string and the table stays readable.
 */
import { expect, test } from "vitest";
import { type DeletionFacts, offerDeletion, scopeOf } from "./choice";

/**
 * Slot A alone has an empty display name, which makes its name fall back to the Orvel ID.
 */
const profile = (slotId: string) => ({
  slotId,
  orvelId: `id of ${slotId}`,
  displayName: slotId === "A" ? "" : `name of ${slotId}`,
  avatarColor: "",
  createdAt: 1,
  isActive: false,
});

const ids = (list: readonly { slotId: string }[]) => list.map(({ slotId }) => slotId).join("");

// Third row: P is active and goes, A and X stay, so a successor must be chosen from the two. In
// the fourth only X stays, which leaves nothing to choose.
test.each<[slots: string, listed: string, active: string, ticked: string, outcome: unknown[]]>([
  // offered, selected, to choose the next primary from, scope
  ["P", "P", "P", "", ["", "P", "", ""]],
  ["PA", "PA", "P", "", ["A", "P", "", "Profile"]],
  ["PAX", "PAX", "P", "", ["AX", "P", "AX", "Profile"]],
  ["PAX", "PAX", "A", "P", ["PX", "AP", "", "Many"]],
  ["PAXY", "PAXY", "A", "P", ["PXY", "AP", "XY", "Many"]],
  ["PAX", "PA", "P", "AX", ["A", "PA", "", "Many"]], // nobody knows who X is
  ["PAX", "", "A", "", ["PX", "A", "", "Profile"]],
  ["", "A", "A", "", ["", "A", "", ""]],
])("of the slots '%s' with '%s' listed, '%s' active and '%s' ticked", (...given) => {
  const [slots, listed, activeSlotId, ticked, outcome] = given;
  // Spreading a string gives its letters, so "PAX" becomes three slots and "" an empty list.
  const facts: DeletionFacts = {
    activeSlotId,
    slotsList: [...slots],
    profiles: [...listed].map(profile),
    ticked: [...ticked],
    newPrimary: null,
  };
  const { others, successors, choice } = offerDeletion(facts);
  expect([ids(others), ids(choice.selected), ids(successors), scopeOf(choice)]).toEqual(outcome);
});

test("a profile goes by its name, else its Orvel ID, else its slot", () => {
  // X has no profile entry, so its name can only be its slot.
  const facts = { activeSlotId: "A", slotsList: ["P", "A", "X"], ticked: [], newPrimary: "X" };
  const offer = offerDeletion({ ...facts, profiles: [profile("P"), profile("A")] });
  expect([offer.active.name, offer.others[0]?.name]).toEqual(["id of A", "name of P"]);
  const ofPrimary = offerDeletion({ ...facts, activeSlotId: "P", profiles: [profile("P")] });
  expect(ofPrimary.successors.map(({ name }) => name)).toEqual(["A", "X"]);
  expect(ofPrimary.choice.newPrimary).toBe("X");
});
