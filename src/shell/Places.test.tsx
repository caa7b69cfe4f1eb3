/*
 * Runs Places with the real navigation and stores, and checks which pages are left on the stack
 * after taps, late results and links. Pages are opened through the screen or by calling the
 * navigation directly, and the stack is then read from its store. The last test counts drawings
 * instead, to show that a covered chat isn't drawn again.
 */
import { act, fireEvent, screen, waitFor } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { createIdentity } from "@/crypto/identity";
import { bubbleKind } from "@/screens/chats/bubble/kind";
import { sendPoll } from "@/screens/groups/polls/sendPoll";
import { useContacts } from "@/store/contacts";
import { useGroupCall } from "@/store/groupCall";
import { useGroups } from "@/store/groups";
import { useMessages } from "@/store/messages";
import { addPerson, renderScreen } from "../../test/renderScreen";
import { pop, push, replace, useNavigation } from "./navigation";
import { Places } from "./Places";

// With spy, the real functions still run and their calls are recorded.
vi.mock("@/screens/chats/bubble/kind", { spy: true });
vi.mock("@/screens/groups/polls/sendPoll", { spy: true });

/** Presses what lies there on top. */
function tapAt({ x, y, width, height }: DOMRect): void {
  // Asks the page what lies at that point, so styles such as pointerEvents count. A click fired
  // straight at the row would reach it even where a finger couldn't.
  const hit = document.elementFromPoint(x + width / 2, y + height / 2);
  if (hit) fireEvent.click(hit);
}

test("of two rows that are tapped one after the other, the first opens its page", async () => {
  await renderScreen(async () => {
    for (const name of ["Emil", "Grace"]) await addPerson(name);
    return <Places isCovered={false} />;
  });
  // Both places are measured before the first tap, as the tabs may be covered after it.
  const [emil, grace] = ["Emil", "Grace"].map((name) =>
    screen.getByText(name).getBoundingClientRect(),
  ) as [DOMRect, DOMRect];
  tapAt(emil);
  // The first tap has put a chat on the stack, so the Layer of the tabs takes no touches any more
  // and this one must not reach Grace's row.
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
  // Only groupJoin is left: the page for adding a contact has closed itself and lies neither above
  // nor below it.
  expect(useNavigation.getState().stack).toHaveLength(1);
});

test.each([
  ["opened above it", () => push({ name: "blocked" })], // as by a link from another app
  ["opened after it", () => replace({ name: "blocked" })],
])("a page whose work ends late closes itself, and not what was %s", async (_, open) => {
  await renderScreen(<Places isCovered={false} />);
  const group = await useGroups.getState().createGroup("Friends", [], "#05b875");
  // Lets the test itself decide when sending ends, which has to be after the other page has
  // opened.
  let end = () => {};
  const sending = new Promise<void>((resolve) => {
    end = resolve;
  });
  // Both cases share this spy. Without clearing it, the call of the first case would satisfy the
  // wait of the second before anything was sent.
  vi.mocked(sendPoll).mockClear().mockReturnValueOnce(sending);
  act(() => useNavigation.setState({ stack: [{ name: "poll", group }] }));
  for (const field of ["Question", "Option A", "Option B"]) {
    fireEvent.change(await screen.findByPlaceholderText(field), { target: { value: field } });
  }
  fireEvent.click(screen.getByRole("button", { name: "Create poll" }));
  await waitFor(() => expect(sendPoll).toHaveBeenCalled());
  act(open);
  await act(async () => end());
  // Both cases end alike. After push, the poll has to go from below the new page; after replace,
  // it is gone already, and simply popping the top would close the wrong page.
  await waitFor(() => expect(useNavigation.getState().stack).toEqual([{ name: "blocked" }]));
});

test("the end of a group's call closes its own page, and none that a link has opened above it", async () => {
  await renderScreen(<Places isCovered={false} />);
  const names = () => useNavigation.getState().stack.map(({ name }) => name);
  act(() => {
    // A page below and one above the call show that just the middle one of the three is taken out.
    useNavigation.setState({ stack: [{ name: "notifs" }] });
    useGroupCall.getState().startOutgoing("call 1", "group_1", "Friends", []);
    push({ name: "groupCall" });
  });
  act(() => push({ name: "groupJoin", groupId: "group_2", groupName: "Tea", adminId: "Ben" }));
  act(() => useGroupCall.getState().reset());
  expect(names()).toEqual(["notifs", "groupJoin"]);
});

test("the messages of a chat are drawn once, whatever comes in or opens above them", async () => {
  let open = () => {};
  await renderScreen(async () => {
    const contact = await addPerson("Ben");
    const { orvelId: chatId } = contact;
    const message = { id: "1", chatId, senderId: chatId, body: "hello", createdAt: 1 } as const;
    await useMessages.getState().append({ ...message, direction: "in" });
    await useMessages.getState().loadChat(chatId);
    open = () => push({ name: "chat", contact });
    return <Places isCovered={false} />;
  });
  const tab = screen.getByText("CHATS");
  act(open);
  await screen.findByLabelText(/^Ben: hello/);
  // The first drawing of the message is done by now, so whatever is counted from here on is a
  // redraw.
  vi.mocked(bubbleKind).mockClear();
  // Places hides the tabs only when the slide is over, which causes a render of its own. Waiting
  // for it puts that render among those that are checked.
  await waitFor(() => expect(tab.checkVisibility()).toBe(false)); // the chat covers it all
  act(() => push({ name: "blocked" }));
  act(pop);
  expect(bubbleKind).not.toHaveBeenCalled();
});
