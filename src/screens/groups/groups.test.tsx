import { fireEvent, screen, waitFor } from "@testing-library/react";
import { useEffect } from "react";
import { expect, test, vi } from "vitest";
import { loadChatPreviews, saveGroup, saveMessage } from "@/db/local";
import { useContacts } from "@/store/contacts";
import { useGroups } from "@/store/groups";
import { VAULT_DARK } from "@/theme/palettes";
import type { Group } from "@/types/group";
import { addPerson, renderScreen } from "../../../test/renderScreen";
import { CreateGroupForm } from "./CreateGroupForm";
import { GroupAdminScreen } from "./GroupAdminScreen";
import { GroupRow } from "./list/GroupRow";
import { useGroupMenus } from "./list/useGroupMenus";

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
  fireEvent.click(screen.getByRole("button", { name: "OK" }));
});

test("a long name in any script leaves the owner the page, with the invite's code", async () => {
  await renderScreen(async () => {
    const group = await useGroups.getState().createGroup("群".repeat(200), [], "#05b875");
    const told = { ...group, name: `${group.name}\uD83D` }; // a peer can send half an emoji
    return <GroupAdminScreen group={told} onBack={() => {}} onOpenPosts={() => {}} />;
  });
  await screen.findByRole("img", { name: "QR" });
});

test("the list names a sender as the chat does", async () => {
  await renderScreen(async () => {
    const { orvelId: senderId } = await addPerson("Anna");
    const group = await useGroups.getState().createGroup("Friends", [], "#05b875");
    const message = { id: "m", chatId: group.id, body: "Anna: hello", createdAt: 1, senderId };
    await saveMessage({ ...message, direction: "in" });
    await useContacts.getState().setNickname(senderId, "Ben");
    const { [group.id]: preview } = await loadChatPreviews();
    const row = { group, preview, unread: 0, onPress: vi.fn(), onLongPress: vi.fn() };
    return <GroupRow t={VAULT_DARK} {...row} />;
  });
  await screen.findByText("Ben: hello");
});

/** As the list does after a tap on an invitation. */
function Invitation({ group }: { group: Group }) {
  const { menu, openInvitation } = useGroupMenus();
  useEffect(() => openInvitation(group), [group, openInvitation]);
  return menu;
}

test("the groups that a stranger has made go together, and no others", async () => {
  await renderScreen(async () => {
    const own = await useGroups.getState().createGroup("Mine", [], "#05b875");
    const made = ["group_1", "group_2", "group_3"].map((id) => {
      return { ...own, id, name: id, adminId: "AAA-AAAA-AAAA", pending: id === "group_3" };
    });
    for (const group of made) await saveGroup(group);
    await useGroups.getState().hydrate();
    return <Invitation group={made[2] as Group} />;
  });
  const press = async (name: string) =>
    fireEvent.click(await screen.findByRole("button", { name }));
  await press("Delete all 3 groups by this person");
  await press("Delete");
  await waitFor(() =>
    expect(useGroups.getState().groups.map(({ name }) => name)).toEqual(["Mine"]),
  );
});
