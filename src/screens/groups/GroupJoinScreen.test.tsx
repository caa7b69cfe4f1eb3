/*
 * Checks the join page for an owner who is in the contact store but doesn't count as an
 * acquaintance: it has to offer adding them.
 */
import { fireEvent, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { useContacts } from "@/store/contacts";
import { addPerson, renderScreen } from "../../../test/renderScreen";
import { GroupJoinScreen } from "./GroupJoinScreen";

const { removeContact, changeContact } = useContacts.getState();

// The first entry completes the title of the test, and the second puts the owner into that state.
test.each([
  ["was deleted and blocked", (id: string) => removeContact(id, { block: true })],
  [
    "is known only from a group",
    (id: string) => changeContact(id, () => ({ pending: true, hidden: true })),
  ],
])("an owner who %s has to be added before they can be asked", async (_, change) => {
  const onAddContact = vi.fn();
  await renderScreen(async () => {
    const { orvelId: adminId } = await addPerson("Ben");
    // Has to be done before the page renders, so that it is judged by its first state.
    await change(adminId);
    const invite = { groupId: "group_abcdefghi", groupName: "Hikers", adminId };
    const leads = { onBack: () => {}, onOpenGroup: () => {}, onAddContact };
    return <GroupJoinScreen {...invite} {...leads} />;
  });
  // The button exists only in the branch without a usable owner, so finding it already proves the
  // choice.
  fireEvent.click(await screen.findByRole("button", { name: "Add admin as contact" }));
  expect(onAddContact).toHaveBeenCalledOnce();
});
