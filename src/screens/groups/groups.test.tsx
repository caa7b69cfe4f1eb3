/*
 * Drives the screens for groups in a browser page, together with the stores and the local database
 * behind them. As a rule a test prepares people, groups and messages inside the callback given to
 * `renderScreen`, which returns the element to draw, and then works the page by role, label and
 * text. Groups of other people are made by saving an altered copy of an own group and calling
 * `hydrate`, which brings it from the database into the store.
 */
import { act, fireEvent, screen, waitFor } from "@testing-library/react";
import { useEffect } from "react";
import { expect, onTestFinished, test, vi } from "vitest";
import { page } from "vitest/browser";
import { loadChatPreviews, saveGroup, saveMessage } from "@/db/local";
import { encodeGroupInviteLink } from "@/net/inviteLinks";
import { relayFetch } from "@/net/relayFetch";
import { clipboard } from "@/platform/clipboard";
import { sendText } from "@/socket/sendText";
import { useContacts } from "@/store/contacts";
import { useGroups } from "@/store/groups";
import { usePreferences } from "@/store/preferences";
import { VAULT_DARK } from "@/theme/palettes";
import type { Group } from "@/types/group";
import { addPerson, renderScreen } from "../../../test/renderScreen";
import { takesTap } from "../../../test/takesTap";
import { CreateGroupForm } from "./CreateGroupForm";
import { GroupAdminScreen } from "./GroupAdminScreen";
import { GroupChatScreen } from "./GroupChatScreen";
import { GroupJoinScreen } from "./GroupJoinScreen";
import { GroupRow } from "./list/GroupRow";
import { JoinSheet } from "./list/JoinSheet";
import { useGroupMenus } from "./list/useGroupMenus";

// With `spy` the modules keep their real code and their calls are recorded. A test that wants
// nothing sent has to give `sendText` a result of its own.
vi.mock("@/net/relayFetch", { spy: true });
vi.mock("@/socket/sendText", { spy: true });

/**
 * Callbacks that the screens need but these tests don't look at. The mocks are shared, so a test
 * that counts calls passes its own after the spread, as with `onBack` below.
 */
const LEADS = {
  onBack: vi.fn(),
  onGroupDetail: vi.fn(),
  onPoll: vi.fn(),
  onAttach: vi.fn(),
  onSchedulePost: vi.fn(),
  onGroupCall: vi.fn(),
  onOpenGroup: vi.fn(),
  onAddContact: vi.fn(),
};

test("a group is made under a name that every phone takes, and the user is told", async () => {
  const onClose = vi.fn();
  await renderScreen(async () => {
    await addPerson("Ben");
    return <CreateGroupForm onClose={onClose} />;
  });
  const name = screen.getByPlaceholderText(/^E.g. Beta Cell/);
  // Looks the button up at each press, since the form may have been redrawn in between.
  const create = () => fireEvent.click(screen.getByRole("button", { name: "Create group" }));
  fireEvent.click(await screen.findByRole("checkbox", { name: "Ben" }));
  // One character above the limit of 256, so the form has to refuse it and leave the store without
  // a group.
  fireEvent.change(name, { target: { value: "n".repeat(257) } });
  create();
  await screen.findByText("A group's name can have 256 characters at most.");
  fireEvent.click(screen.getByRole("button", { name: "OK" }));
  expect(useGroups.getState().groups).toEqual([]);

  // The spaces around the name must be gone in both the notice and the stored group.
  fireEvent.change(name, { target: { value: " Friends " } });
  create();
  await screen.findByText('Encrypted group "Friends" created successfully.');
  // The form closes while the notice is still open: OK is pressed after this.
  await waitFor(() => expect(onClose).toHaveBeenCalledOnce());
  expect(useGroups.getState().groups).toMatchObject([{ name: "Friends" }]);
  fireEvent.click(screen.getByRole("button", { name: "OK" }));
});

test("once a request to join is sent, the answer closes the page", async () => {
  const onBack = vi.fn();
  vi.mocked(sendText).mockResolvedValueOnce();
  // The forwarding test below compares the full list of `sendText` calls, so the one recorded here
  // must not stay behind.
  onTestFinished(() => void vi.mocked(sendText).mockClear());
  await renderScreen(async () => {
    const { orvelId: adminId } = await addPerson("Ben");
    const invite = { groupId: "group_0", groupName: "Friends", adminId };
    return <GroupJoinScreen {...invite} {...LEADS} onBack={onBack} />;
  });
  fireEvent.click(screen.getByRole("button", { name: "Send request" }));
  fireEvent.click(await screen.findByRole("button", { name: "OK" }));
  await waitFor(() => expect(onBack).toHaveBeenCalledOnce());
});

test("a long name in any script leaves the owner the page, with the invite's code", async () => {
  await renderScreen(async () => {
    // 200 characters keep within the limit for names, but they take 600 bytes in UTF-8, which
    // matters for a code whose capacity is counted in bytes.
    const group = await useGroups.getState().createGroup("群".repeat(200), [], "#05b875");
    // A lone surrogate isn't valid text, and `encodeURIComponent`, for one, throws on it. The
    // altered name goes to the screen as a prop and isn't saved.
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
    // The stored body still begins with "Anna", so the row can show "Ben" just by preferring the
    // contact's present name to the stored one.
    await useContacts.getState().setNickname(senderId, "Ben");
    const { [group.id]: preview } = await loadChatPreviews();
    const row = { group, preview, unread: 0, onPress: vi.fn(), onLongPress: vi.fn() };
    return <GroupRow t={VAULT_DARK} {...row} />;
  });
  await screen.findByText("Ben: hello");
});

test("two people of one name stand with their Orvel IDs, in the chat and in the list", async () => {
  // Filled in while the screen is prepared, and read by the checks after it.
  let [nora, eve] = ["", ""];
  await renderScreen(async () => {
    nora = (await addPerson("Nóra")).orvelId;
    // Differs from "Nóra" in case, accent and a space, and must still count as the same name.
    eve = (await addPerson("no ra")).orvelId;
    const { orvelId: ben } = await addPerson("Ben");
    const group = await useGroups.getState().createGroup("Friends", [nora, eve, ben], "#05b875");
    // The index becomes `createdAt`, so the last sender, with 2, has the newest message, and that
    // is the one the row in the list previews. The "A" in the bodies is a stale name that must not
    // appear.
    for (const [i, senderId] of [ben, nora, eve].entries()) {
      const message = {
        id: `${i}`,
        chatId: group.id,
        body: `A: text ${i}`,
        createdAt: i,
        senderId,
      };
      await saveMessage({ ...message, direction: "in" });
    }
    const { [group.id]: preview } = await loadChatPreviews();
    const row = { group, preview, unread: 0, onPress: vi.fn(), onLongPress: vi.fn() };
    return (
      <>
        <GroupRow t={VAULT_DARK} {...row} />
        <GroupChatScreen group={group} {...LEADS} />
      </>
    );
  });
  // The name has 5 characters, so the row's cut to 8 leaves it whole in front of the ID.
  await screen.findByText(`no ra (${eve}): text 2`);
  await screen.findByText(nora);
  screen.getByText(eve);
  // The pattern is anchored, so it finds IDs that stand alone, as in the chat, and not the one
  // inside the row's line. Two matches mean that Ben, whose name is unique, is shown without his.
  expect(screen.getAllByText(/^\w{3}-\w{4}-\w{4}$/)).toHaveLength(2);
});

test("announcements and polls are read out, copied and forwarded in their words", async () => {
  const copy = vi.spyOn(clipboard, "write").mockResolvedValue();
  // Unlike the single answer in the join test, this one holds for any number of calls.
  const forward = vi.mocked(sendText).mockResolvedValue();
  await renderScreen(async () => {
    const { orvelId: ben } = await addPerson("Ben");
    const group = await useGroups.getState().createGroup("Friends", [ben], "#05b875");
    const message = { chatId: group.id, createdAt: 1 };
    const poll = "Ben: [poll:Lunch?|Yes|No]";
    // The received poll is stored behind its sender's name, while the own post below starts
    // directly with its marker. Both forms have to be read correctly.
    await saveMessage({ ...message, id: "poll", direction: "in", senderId: ben, body: poll });
    await saveMessage({ ...message, id: "post", direction: "out", body: "[post:gs]News" });
    return <GroupChatScreen group={group} {...LEADS} />;
  });
  await screen.findByLabelText(/^Ben: Lunch\?, /);
  const option = screen.getByRole("radio", { name: "Yes, 0" });
  // Voting twice for the same option must count once: the label goes from "Yes, 0" to "Yes, 1".
  for (let i = 0; i < 2; i++) fireEvent.click(option);
  await screen.findByRole("radio", { name: "Yes, 1" });
  const post = screen.getByLabelText(/^You: News, /);
  // Opens the post's menu anew for the given action, since the buttons belong to the menu and not
  // to the post.
  const choose = async (action: string) => {
    fireEvent.contextMenu(post);
    fireEvent.click(await screen.findByRole("button", { name: action }));
  };
  await choose("Copy");
  expect(copy).toHaveBeenCalledWith("News", { sensitive: true });
  await choose("Forward");
  fireEvent.click(await screen.findByRole("button", { name: "Forward to: Ben" }));
  // The arrays must agree in length, so forwarding has to be the sole call of `sendText` in this
  // test, and its text must come without the marker.
  await waitFor(() => expect(forward.mock.calls).toMatchObject([[{ text: "News" }]]));
});

test("who is blocked isn't told by a link of theirs that a group is being read", async () => {
  await renderScreen(async () => {
    // Switched on so that the setting itself can't be what holds the request back; the block has
    // to do it. The last line of the test switches it off again.
    usePreferences.setState({ readReceipts: true });
    const { orvelId: senderId } = await addPerson("Ben");
    const group = await useGroups.getState().createGroup("Friends", [senderId], "#05b875");
    const body = "Ben: https://ben.example/for-you";
    const message = { id: "link", chatId: group.id, createdAt: 1, senderId, body } as const;
    await saveMessage({ ...message, direction: "in" });
    await useContacts.getState().setBlocked(senderId, true);
    return <GroupChatScreen group={group} {...LEADS} />;
  });
  // Waiting for this button makes sure that the link has been drawn before the requests are looked
  // at; an earlier check would pass without proving anything.
  await screen.findByRole("button", { name: "Show preview" });
  // Other requests may go through the same function, so just those for link previews are counted.
  const asked = vi.mocked(relayFetch).mock.calls.filter(([url]) => /linkpreview/.test(url));
  expect(asked).toEqual([]);
  usePreferences.setState({ readReceipts: false });
});

test("a stranger's picture waits for a tap where the group's owner is blocked", async () => {
  await renderScreen(async () => {
    const { orvelId: adminId } = await addPerson("Ben");
    const own = await useGroups.getState().createGroup("Friends", [adminId], "#05b875");
    // The copy gets an ID of its own, so it stands beside the user's group instead of replacing
    // it, and Ben becomes its owner.
    const group = { ...own, id: "group_1", adminId };
    await saveGroup(group);
    await useGroups.getState().hydrate();
    const mediaUri = `blob:${"0".repeat(32)}:${"A".repeat(43)}=:${"A".repeat(32)}:token`;
    const picture = { id: "picture", chatId: group.id, createdAt: 1, type: "image", mediaUri };
    // The sender was never added as a contact, and it is the owner, not the sender, who gets
    // blocked below. The body is a name with no caption behind it.
    await saveMessage({ ...picture, direction: "in", senderId: "AAA-AAAA-AAAA", body: "Tom: " });
    await useContacts.getState().setBlocked(adminId, true);
    return <GroupChatScreen group={group} {...LEADS} />;
  });
  await screen.findByText(/^show image$/i);
});

test("the group gets the name that a member has chosen, and not the user's own for them", async () => {
  await renderScreen(async () => {
    const { orvelId } = await addPerson("Boss");
    // From here on the contact has two names: "Boss", under which the user added them, and
    // "Alice", which they chose themselves.
    await useContacts.getState().updateContactProfile(orvelId, "Alice");
    const group = await useGroups.getState().createGroup("Friends", [orvelId], "#05b875");
    return <GroupChatScreen group={group} {...LEADS} />;
  });
  const field = await screen.findByRole("textbox", { name: "Message field" });
  fireEvent.change(field, { target: { value: "hello @bo" } });
  fireEvent.click(await screen.findByRole("button", { name: "@Boss" }));
  expect(field).toHaveProperty("value", "hello @Alice ");
});

test("whoever names a member on a small phone still sees the field", async () => {
  const { innerWidth, innerHeight } = window;
  // Registered before the size changes, so the other tests get the old viewport back even if this
  // one fails.
  onTestFinished(() => page.viewport(innerWidth, innerHeight));
  await page.viewport(360, 340); // what the keyboard leaves of 640
  await renderScreen(async () => {
    const members: string[] = [];
    for (const name of ["Al", "Bo", "Cy", "Di", "Ed"])
      members.push((await addPerson(name)).orvelId);
    const group = await useGroups.getState().createGroup("Friends", members, "#05b875");
    return <GroupChatScreen group={group} {...LEADS} />;
  });
  const field = await screen.findByRole("textbox", { name: "Message field" });
  // A bare "@" offers the members without narrowing them down, which makes the list as tall as
  // five names can.
  fireEvent.change(field, { target: { value: "@" } });
  const last = await screen.findByRole("button", { name: "@Ed" });
  expect(field.getBoundingClientRect().bottom).toBeLessThan(window.innerHeight);
  last.scrollIntoView();
  // The list may scroll, but its last entry must be reachable by a tap. This is polled because the
  // layout can take a moment to settle after scrolling.
  await expect.poll(() => takesTap(last)).toBe(true);
});

test("nobody writes to a group whose answers wouldn't show before the invitation is accepted", async () => {
  await renderScreen(async () => {
    const group = await useGroups.getState().createGroup("Friends", [], "#05b875");
    // Keeps the ID of the group just made, so saving it replaces that group with an invitation
    // from somebody else.
    const invitation = { ...group, adminId: "AAA-AAAA-AAAA", pending: true };
    await saveGroup(invitation);
    await useGroups.getState().hydrate();
    return <GroupChatScreen group={invitation} {...LEADS} />;
  });
  const accept = await screen.findByRole("button", { name: "Join" });
  // Checked once the Join button is there, as an empty page would have no field either.
  expect(screen.queryByRole("textbox")).toBeNull();
  fireEvent.click(accept);
  await screen.findByRole("textbox");
  expect(useGroups.getState().groups).toMatchObject([{ pending: undefined }]);
});

test("a name that was only looked at undoes nobody else's new one", async () => {
  let id = "";
  await renderScreen(async () => {
    const group = await useGroups.getState().createGroup("Friends", [], "#05b875");
    id = group.id;
    return <GroupAdminScreen group={group} onBack={vi.fn()} onOpenPosts={vi.fn()} />;
  });
  fireEvent.click(await screen.findByRole("button", { name: "Friends" }));
  await screen.findByRole("textbox");
  // The new name arrives while the field is open and still holds "Friends". Confirming without
  // having typed must not write the old name back.
  await act(() => useGroups.getState().renameGroup(id, "Climbers"));
  fireEvent.click(screen.getByRole("button", { name: "Confirm" }));
  await act(() => useGroups.getState().setGroupPermission(id, {})); // after all earlier changes
  expect(useGroups.getState().groups).toMatchObject([{ name: "Climbers" }]);
});

test("a link can be pasted with what was written around it", async () => {
  const invite = { groupId: "group_1", groupName: "Friends", adminId: "AAA-AAAA-AAAA" };
  const onInvite = vi.fn();
  await renderScreen(<JoinSheet visible onClose={vi.fn()} onInvite={onInvite} />);
  // The link follows other words and a line break, and must come out as the same invite that was
  // encoded.
  const value = `Join us!\n${encodeGroupInviteLink(invite)}`;
  fireEvent.change(await screen.findByPlaceholderText(/^corvane:/), { target: { value } });
  fireEvent.click(screen.getByRole("button", { name: "Continue" }));
  expect(onInvite).toHaveBeenCalledWith(invite);
});

/** As the list does after a tap on an invitation. */
function Invitation({ group }: { group: Group }) {
  const { menu, openInvitation } = useGroupMenus();
  // Opens the menu after mounting. The setter returns nothing, so the effect gets no cleanup from
  // this short form.
  useEffect(() => openInvitation(group), [group, openInvitation]);
  return menu;
}

test("the groups that a stranger has made go together, and no others", async () => {
  await renderScreen(async () => {
    const own = await useGroups.getState().createGroup("Mine", [], "#05b875");
    // Two joined groups and a pending one with the same owner: the count of 3 in the label shows
    // that both kinds are included. "Mine" has another owner and has to survive.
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
  // A name given as a string must match in full, so this finds the button of the confirmation and
  // not "Delete all 3 groups by this person".
  await press("Delete");
  await waitFor(() =>
    expect(useGroups.getState().groups.map(({ name }) => name)).toEqual(["Mine"]),
  );
});
