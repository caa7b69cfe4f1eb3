import { act, fireEvent, screen } from "@testing-library/react";
import { expect, test } from "vitest";
import { createIdentity } from "@/crypto/identity";
import { useContacts } from "@/store/contacts";
import { addPerson, renderScreen } from "../../test/renderScreen";
import { push, useNavigation } from "./navigation";
import { Places } from "./Places";

/** Presses what lies there on top. */
function tapAt({ x, y, width, height }: DOMRect): void {
  const hit = document.elementFromPoint(x + width / 2, y + height / 2);
  if (hit) fireEvent.click(hit);
}

test("of two rows that are tapped one after the other, the first opens its page", async () => {
  await renderScreen(async () => {
    for (const name of ["Emil", "Grace"]) await addPerson(name);
    return <Places isCovered={false} />;
  });
  const [emil, grace] = ["Emil", "Grace"].map((name) =>
    screen.getByText(name).getBoundingClientRect(),
  ) as [DOMRect, DOMRect];
  tapAt(emil);
  tapAt(grace);
  const open = useNavigation.getState().stack;
  expect(open).toMatchObject([{ name: "chat", contact: { name: "Emil" } }]);
});

test("whoever adds a group's admin to join it is back where they can ask", async () => {
  await renderScreen(<Places isCovered={false} />);
  const press = async (name: string) =>
    fireEvent.click(await screen.findByRole("button", { name }));
  const { orvelId: adminId, publicKeyB64 } = createIdentity("self");
  act(() => push({ name: "groupJoin", groupId: "group_1", groupName: "Tea", adminId }));
  await press("Add admin as contact");
  await screen.findByDisplayValue(adminId);
  await act(() => useContacts.getState().addFromQR(adminId, publicKeyB64, "Ben")); // needs no relay
  await press("Add contact");
  await screen.findByRole("button", { name: "Send request" });
  expect(useNavigation.getState().stack).toHaveLength(1);
});
