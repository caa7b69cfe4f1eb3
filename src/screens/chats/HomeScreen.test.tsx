/*
 * Tests the chats tab in a real browser with the real stores: its header on narrow phones, its
 * unread counts, a failing deletion, how little is redrawn for a message, and the menu of a row.
 * Most tests add people inside the callback of renderScreen and then return the screen. What a
 * test changes outside the rendered page, such as the viewport or a store's function, it gives
 * back through onTestFinished.
 */
import { act, fireEvent, screen } from "@testing-library/react";
import { expect, onTestFinished, test } from "vitest";
import { page } from "vitest/browser";
import { useContacts } from "@/store/contacts";
import { useMessages } from "@/store/messages";
import { homeLeads } from "../../../test/homeLeads";
import { addPerson, renderScreen } from "../../../test/renderScreen";
import { HomeScreen } from "./HomeScreen";

// At 280 the name has no room beside the mark and wraps out of sight; at 360 it fits and must end
// before the first button.
test.each([280, 360])("on a phone of %i px the app's name keeps off the buttons", async (width) => {
  const { innerWidth, innerHeight } = window;
  // Registered before the size changes, so it is given back also when an expectation fails.
  onTestFinished(() => page.viewport(innerWidth, innerHeight));
  await page.viewport(width, 640);
  await renderScreen(<HomeScreen showArchived={false} {...homeLeads} />);
  const name = screen.getByText("Corvane").getBoundingClientRect();
  const button = screen.getByRole("button", { name: "Search" }).getBoundingClientRect();
  // A name that starts above the button's lower edge is in the same row. A wrapped one starts
  // below it, where the brand's fixed height cuts it off.
  const isBeside = name.top < button.bottom;
  expect(isBeside).toBe(width === 360);
  if (isBeside) expect(name.right).toBeLessThanOrEqual(button.left);
});

test("unread messages that the tab counts show in the list, also those of archived chats", async () => {
  await renderScreen(async () => {
    // Each gets one unread message, and only Eve is archived. The tab must say 2, Ben's row 1 and
    // the archive's entry 1.
    for (const name of ["Ben", "Eve"]) {
      const { orvelId: chatId } = await addPerson(name);
      const message = { id: name, chatId, senderId: chatId, body: "hi", createdAt: 1 } as const;
      await useMessages.getState().append({ ...message, direction: "in" });
      if (name === "Eve") await useContacts.getState().archiveContact(chatId, true);
    }
    return <HomeScreen showArchived={false} {...homeLeads} />;
  });
  screen.getByRole("tab", { name: "CHATS, 2" });
  expect(screen.getByRole("button", { name: /Ben/ }).textContent).toMatch(/1$/);
  // The badge's 1 follows the words without a space, because textContent joins the texts of
  // neighbouring elements.
  expect(screen.getByRole("button", { name: /^ARCHIVED/ }).textContent).toMatch(/conversation1$/);
});

test("when a chat can't be deleted, the user learns why", async () => {
  // The store is shared by the whole file, so the real clearChat must come back after the test.
  const before = useMessages.getState();
  onTestFinished(() => useMessages.setState(before));
  await renderScreen(async () => {
    await addPerson("Ben");
    return <HomeScreen showArchived={false} {...homeLeads} />;
  });
  useMessages.setState({
    // Fails as a full disk would; the screen must turn this message into the sentence expected
    // below.
    clearChat: () => Promise.reject(new Error("No space left on device")),
  });
  fireEvent.contextMenu(screen.getByRole("button", { name: /Ben/ }));
  fireEvent.click(await screen.findByRole("button", { name: "Delete messages" }));
  fireEvent.click(await screen.findByRole("button", { name: "Delete" }));
  await screen.findByText("There is no free space left on this device.");
  fireEvent.click(screen.getByRole("button", { name: "OK" }));
});

test("a message changes its own chat, and nothing in the list is made anew", async () => {
  // Overwritten in each round of the loop, so it ends as the id of Ben, who is added last.
  let ben = "";
  await renderScreen(async () => {
    for (const name of ["Ana", "Eve", "Ben"]) ben = (await addPerson(name)).orvelId;
    return <HomeScreen showArchived={false} {...homeLeads} />;
  });
  const receive = async (id: string, createdAt: number) => {
    const message = { id, chatId: ben, senderId: ben, body: id, createdAt } as const;
    await act(() => useMessages.getState().append({ ...message, direction: "in" }));
    // Waits until the text is on the screen, so the changes to the page are done before the test
    // goes on.
    await screen.findByText(id);
  };
  await receive("first", 1); // puts the chat in front
  const removed: Node[] = [];
  // Starts after the first message, so that the chat's move to the front isn't counted. The second
  // finds it there already and should change only texts.
  const observer = new MutationObserver((changes) => {
    for (const { removedNodes } of changes) removed.push(...removedNodes);
  });
  observer.observe(document.body, { childList: true, subtree: true });
  onTestFinished(() => observer.disconnect());
  await receive("second", 2);
  // A row that was made anew would show up here as its old node being removed.
  expect(removed).toEqual([]);
});

test("the menu of a chat opens without a long press, by the key for menus", async () => {
  await renderScreen(async () => {
    await addPerson("Ben");
    return <HomeScreen showArchived={false} {...homeLeads} />;
  });
  // The browser sends this event for the menu key as well as for a right click.
  fireEvent.contextMenu(screen.getByRole("button", { name: /Ben/ }));
  await screen.findByRole("button", { name: "Delete chat" });
});
