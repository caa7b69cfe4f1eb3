import { fireEvent, screen, waitFor } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { useGroups } from "@/store/groups";
import { addPerson, renderScreen } from "../../../test/renderScreen";
import { CreateGroupForm } from "./CreateGroupForm";

test("a group is made under a name that every phone takes, and the user is told", async () => {
  const onClose = vi.fn();
  await renderScreen(async () => {
    await addPerson("Ben");
    return <CreateGroupForm onClose={onClose} />;
  });
  const name = screen.getByPlaceholderText(/^E.g. Beta Cell/);
  const create = () => fireEvent.click(screen.getByRole("button", { name: "Create group" }));
  fireEvent.click(await screen.findByRole("checkbox", { name: "Ben" }));
  fireEvent.change(name, { target: { value: "n".repeat(257) } });
  create();
  await screen.findByText("A group's name can have 256 characters at most.");
  fireEvent.click(screen.getByRole("button", { name: "OK" }));
  expect(useGroups.getState().groups).toEqual([]);

  fireEvent.change(name, { target: { value: " Friends " } });
  create();
  await screen.findByText('Encrypted group "Friends" created successfully.');
  await waitFor(() => expect(onClose).toHaveBeenCalledOnce());
  expect(useGroups.getState().groups).toMatchObject([{ name: "Friends" }]);
});
