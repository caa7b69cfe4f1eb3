/*
 * Tests the chat screen in a real browser page, from sending and drafts to receipts, search,
 * screen readers and layout. A test opens a chat with Ben through one helper, which stores the
 * contact, lets the test prepare the stores, appends the received messages and then renders. The
 * test goes on through labels, roles and store calls, and checks what is drawn, what the stores
 * hold and which spied functions were called. Stores and spies are shared between tests, so calls
 * are cleared and the connection is set to offline before each one.
 */
import { act, cleanup, fireEvent, render, screen, waitFor } from "@testing-library/react";
import { AccessibilityInfo } from "react-native";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { page } from "vitest/browser";
import { lookupIdentityAt } from "@/api/identityDirectory";
import { resolveMediaDetailed } from "@/crypto/media/openedMedia";
import { countOutboxJobsForBubble } from "@/db/outbox";
import { type RelayResponse, relayFetch } from "@/net/relayFetch";
import { appState } from "@/platform/appState";
import { sendReadReceipts } from "@/socket/controlMessages";
import { sendMessage } from "@/socket/send";
import { useConnection } from "@/store/connection";
import { useContacts } from "@/store/contacts";
import { useMessages } from "@/store/messages";
import { usePreferences } from "@/store/preferences";
import type { Contact } from "@/types/contact";
import type { Message } from "@/types/message";
import { DAY_MS } from "@/utils/durations";
import { addPerson, otherKeyOf, Phone, renderScreen } from "../../../test/renderScreen";
import { takesTap } from "../../../test/takesTap";
import { ChatScreen } from "./ChatScreen";
import { withContact } from "./chat/conversation";
import { isForwardable } from "./chat/MessageActions";

// With spy the modules keep their real code and merely record their calls. A test that needs
// another answer replaces it for a single call.
vi.mock("@/api/identityDirectory", { spy: true });
vi.mock("@/crypto/media/openedMedia", { spy: true });
vi.mock("@/db/outbox", { spy: true });
vi.mock("@/net/relayFetch", { spy: true });
vi.mock("@/socket/controlMessages", { spy: true });
vi.mock("@/socket/send", { spy: true });
vi.mock("./chat/conversation", { spy: true });

beforeEach(() => {
  // Clears the recorded calls, so that counts such as toHaveBeenCalledOnce start from zero in each
  // test.
  vi.clearAllMocks();
  useConnection.setState({ online: false });
});

const leads = {
  onBack: () => {},
  onContactDetail: () => {},
  onViewOnce: () => {},
  onAttach: () => {},
  onEphemeral: () => {},
};
/**
 * A function and not a list, because the calls are to be read at the moment of the check.
 */
const askedPreviews = () =>
  vi.mocked(relayFetch).mock.calls.filter(([url]) => /linkpreview/.test(url));
const field = () => screen.getByLabelText<HTMLTextAreaElement>("Message field");

/** Opens a chat with Ben in which he has written; gives his Orvel ID. */
async function openChat(
  prepare?: (chatId: string) => Promise<void>,
  received: Partial<Message>[] = [],
) {
  let chatId = "";
  await renderScreen(async () => {
    const ben = await addPerson("Ben");
    chatId = ben.orvelId;
    // Runs before any message is stored and before the first render, so a blocked or pending
    // contact is so from the start.
    await prepare?.(chatId);
    for (const [place, message] of received.entries()) {
      const id = `received-${place}`;
      // The defaults give the IDs received-0, received-1 and the times 1, 2 and so on. The test's
      // own fields are spread after them and win.
      const known = {
        id,
        chatId,
        senderId: chatId,
        direction: "in",
        body: "",
        createdAt: place + 1,
      };
      await useMessages.getState().append({ ...known, ...message } as Message);
    }
    // The contact is read again because prepare may have changed it since it was added.
    return <ChatScreen contact={useContacts.getState().get(chatId) ?? ben} {...leads} />;
  });
  return chatId;
}

async function dismiss(alert: string | RegExp): Promise<void> {
  // The alert has to be there before its button is looked for; clicking at once would find no OK.
  await screen.findByText(alert);
  fireEvent.click(screen.getByRole("button", { name: "OK" }));
}

function send(text: string): void {
  fireEvent.change(field(), { target: { value: text } });
  fireEvent.click(screen.getByTestId("send-button"));
}

test("a text that failed for good comes back, before what was written meanwhile", async () => {
  const chatId = await openChat();
  // The promise's executor puts the real reject in here, so the test decides when the sending
  // fails: after the second text is written.
  let fail = (_: Error) => {};
  vi.mocked(sendMessage).mockReturnValueOnce(new Promise((_, reject) => (fail = reject)));
  send(" first ");
  expect(field().value).toBe("");
  fireEvent.change(field(), { target: { value: "second" } });
  await act(async () => fail(new Error("refused")));
  await dismiss("Error sending");
  // The failed text comes back without its outer spaces, on a line of its own above the newer one.
  // The stored draft must become the same, or a restart would lose the failed text.
  expect(field().value).toBe("first\nsecond");
  await waitFor(() => expect(useMessages.getState().drafts[chatId]).toBe("first\nsecond"));
});

test("what was written last is kept by whoever leaves the app, which may end there", async () => {
  const chatId = await openChat();
  const saveDraft = vi.spyOn(useMessages.getState(), "saveDraft");
  fireEvent.change(field(), { target: { value: "not yet" } });
  // The test page isn't really hidden, so the getter is faked and the event sent by hand.
  const isHidden = vi.spyOn(document, "hidden", "get").mockReturnValue(true);
  act(() => void document.dispatchEvent(new Event("visibilitychange")));
  isHidden.mockRestore();
  // Checked without waiting: the saving has to begin within the event itself, since the app may
  // get no time after it.
  expect(saveDraft).toHaveBeenCalledExactlyOnceWith(chatId, "not yet");
});

test("a chat never says that it is empty before its messages are drawn", async () => {
  const chatId = await openChat(undefined, [{ body: "hello" }]);
  const ben = useContacts.getState().get(chatId) as Contact;
  cleanup();
  // Empties the messages in memory, so the screen has to load them again.
  useMessages.setState({ byChat: {}, loadedChats: {} }); // as after a start
  let saidEmpty = false;
  // Looks after each batch of changes to the page and remembers a hit, so a notice that shows for
  // a moment and is gone by the end still fails the test.
  const drawn = new MutationObserver(() => {
    saidEmpty ||= screen.queryByText(/^No messages yet/) !== null;
  });
  // Observing starts before the render, or the first drawing would be missed.
  drawn.observe(document.body, { childList: true, subtree: true });
  render(<ChatScreen contact={ben} {...leads} />, { wrapper: Phone });
  await screen.findByText("hello");
  drawn.disconnect();
  expect(saidEmpty).toBe(false);
});

test("a text that comes draws the messages anew, and not the page around them", async () => {
  const chatId = await openChat(undefined, [{ body: "hello" }]);
  await screen.findByText("hello");
  await waitFor(() => expect(useMessages.getState().loadedChats[chatId]).toBe(true));
  await act(async () => {}); // what the chat itself has begun
  // Calls made while the chat opened don't count. From here on, a call of withContact is taken as
  // the sign that the page around the messages was drawn again.
  vi.mocked(withContact).mockClear();
  const news = { id: "2", chatId, senderId: chatId, body: "and then?", createdAt: 2 } as const;
  await act(() => useMessages.getState().append({ ...news, direction: "in" }));
  await screen.findByText("and then?");
  expect(withContact).not.toHaveBeenCalled();
});

test("the keyboard has the reminder's room, and the reminder comes back unless it was put off", async () => {
  // An unverified contact is what brings up the reminder.
  await openChat((chatId) => useContacts.getState().markVerified(chatId, false));
  const reminder = () => screen.queryByText("Verify this contact") !== null;
  const write = (isWriting: boolean) => {
    fireEvent[isWriting ? "focus" : "blur"](field());
    return reminder();
  };
  // The elements are evaluated from left to right: the reminder before writing, while the field
  // has the focus, and after it has lost it.
  expect([reminder(), write(true), write(false)]).toEqual([true, false, true]);
  fireEvent.click(screen.getByRole("button", { name: "Later" }));
  // Once it is put off, losing the focus no longer brings it back.
  expect([reminder(), write(true), write(false)]).toEqual([false, false, false]);
});

// In the first case the text is just the file's own name, which doesn't count as something to
// forward; in the second it is words of the user's.
test.each([
  ["a.pdf", false],
  ["The plan", true],
])("own files with the text %j: whether there is anything to forward", (body, expected) => {
  const attachments = [{ type: "file", uri: "blob:x", fileName: "a.pdf" }] as const;
  const message: Message = {
    id: "m",
    chatId: "ben",
    direction: "out",
    body,
    createdAt: 1,
    attachments: [...attachments],
  };
  expect(isForwardable(message)).toBe(expected);
});

test("a text that is too long is refused with words, and leaves no message behind", async () => {
  const chatId = await openChat();
  send("x".repeat(200_001));
  await dismiss(/^This text is too long/);
  // The text isn't put back into the field, unlike one whose sending failed.
  expect(field().value).toBe("");
  // A chat without any message may have no entry in the store, which counts as empty here.
  expect(useMessages.getState().byChat[chatId] ?? []).toEqual([]);
});

test("of thousands of files in one message only some are drawn at once", async () => {
  const file = { type: "file", uri: "blob:a_1:a2V5:bm9uY2U=:token", fileName: "a.pdf" } as const;
  // The same file 5,000 times. At first 20 are drawn and the button counts the other 4,980; a tap
  // draws 20 more, which leaves 4,960 and makes 40 in all.
  await openChat(undefined, [{ attachments: Array(5_000).fill(file) }]);
  fireEvent.click(await screen.findByRole("button", { name: "+4980" }));
  await screen.findByRole("button", { name: "+4960" });
  expect(screen.getAllByRole("button", { name: "a.pdf" })).toHaveLength(40);
});

test("whoever is on a contact's card is added once, however often it is tapped", async () => {
  const { addByOrvelId } = useContacts.getState();
  // A promise that doesn't settle keeps the adding under way, so the second and third tap meet a
  // card that is still busy.
  const add = vi.fn(() => new Promise<Contact>(() => {}));
  useContacts.setState({ addByOrvelId: add });
  // The store outlives the test, so its real function is put back even if a check fails.
  onTestFinished(() => useContacts.setState({ addByOrvelId }));
  await openChat(undefined, [{ body: "[contact:Carla:AAA-AAAA-AAAA]" }]);
  const card = await screen.findByRole("button", { name: /^add contact$/i });
  for (let i = 0; i < 3; i++) fireEvent.click(card);
  await screen.findByRole("button", { name: /^add contact$/i, busy: true });
  expect(add).toHaveBeenCalledOnce();
});

test("a text that still waits in the outbox counts as sent", async () => {
  await openChat();
  vi.mocked(sendMessage).mockRejectedValueOnce(new Error("no answer"));
  // The sending fails, yet one job for the message is still in the outbox. Both answers must be
  // set before the text is sent.
  vi.mocked(countOutboxJobsForBubble).mockResolvedValueOnce(1);
  send("once");
  await waitFor(() => expect(countOutboxJobsForBubble).toHaveBeenCalledOnce());
  // Lets the code that follows the count finish; otherwise the checks for an absent alert and an
  // empty field could pass too early.
  await act(async () => {});
  expect(field().value).toBe("");
  expect(screen.queryByText("Error sending")).toBeNull();
});

test("with zero trust and another key nothing is sent, and the text stays", async () => {
  const announce = vi.spyOn(AccessibilityInfo, "announceForAccessibility");
  await openChat(async (chatId) => {
    const { get, setZeroTrust } = useContacts.getState();
    await setZeroTrust(chatId, true);
    const ben = get(chatId);
    // Records another key for Ben beside the one in his contact. Together with zero trust this
    // must stop the sending.
    if (ben) useContacts.setState({ changedKeys: { [chatId]: otherKeyOf(ben) } });
  });
  // The warning is spoken as soon as the chat opens, before anything is sent.
  expect(announce).toHaveBeenCalledWith(expect.stringMatching(/^CRITICAL WARNING.*MITM attack/));
  send("secret");
  await dismiss(/^Zero-Trust blocked/);
  expect(field().value).toBe("secret");
  expect(sendMessage).not.toHaveBeenCalled();
});

test("a request tells nobody that it is read before it is accepted", async () => {
  const blob = `blob:${"0".repeat(32)}:${"A".repeat(43)}=:${"A".repeat(32)}:token`;
  const chatId = await openChat(
    async (id) => {
      await usePreferences.getState().set("readReceipts", true);
      // Receipts are on and the app is online, so the pending request is the one thing left that
      // can hold them back.
      useConnection.setState({ online: true });
      await useContacts.getState().changeContact(id, () => ({ pending: true }));
    },
    [{ body: "see https://a.example/for-you" }, { body: "me", type: "image", mediaUri: blob }],
  );
  await screen.findByText("me");
  // That something doesn't happen can't be waited for, so it gets 100 ms in which it could.
  await act(() => new Promise((resolve) => setTimeout(resolve, 100)));
  expect([askedPreviews(), vi.mocked(sendReadReceipts).mock.calls]).toEqual([[], []]);
  expect(resolveMediaDetailed).not.toHaveBeenCalled();

  fireEvent.click(screen.getByRole("button", { name: "Accept" }));
  // Accepting makes up for all that was held back, without the chat being opened again: the
  // preview, the receipts for both messages and the picture.
  await waitFor(() => expect(askedPreviews()).toHaveLength(1));
  expect(sendReadReceipts).toHaveBeenCalledWith(chatId, ["received-0", "received-1"]);
  expect(resolveMediaDetailed).toHaveBeenCalledWith(blob, "jpg");
});

test.each([
  ["while receipts are off", false],
  ["where they are blocked", true],
])("nobody is told what is read %s", async (_, isBlocked) => {
  // The address differs between the two cases, so a preview asked for in one can't answer the
  // other.
  const body = `https://${isBlocked}.example/for-you`;
  await openChat(
    async (id) => {
      useConnection.setState({ online: true });
      // One reason at a time: in the first case receipts are off and Ben isn't blocked, in the
      // second receipts are on and he is.
      usePreferences.setState({ readReceipts: isBlocked });
      await useContacts.getState().changeContact(id, () => ({ blocked: isBlocked }));
    },
    [{ body }],
  );
  const show = await screen.findByRole("button", { name: "Show preview" });
  await act(() => new Promise((resolve) => setTimeout(resolve, 100)));
  expect([askedPreviews(), vi.mocked(sendReadReceipts).mock.calls]).toEqual([[], []]);
  // The relay's answer is a failure, so the tap ends in words instead of a preview. What counts is
  // that one request is made, and that it comes from the tap.
  vi.mocked(relayFetch).mockResolvedValueOnce({ ok: false } as RelayResponse);
  fireEvent.click(show);
  await screen.findByText("No preview");
  expect(askedPreviews()).toHaveLength(1);
  usePreferences.setState({ readReceipts: false });
});

const contactsNow = () => useContacts.getState();

// Each case has the fields that close the contact off and the store call that lifts them again.
test.each<[string, Partial<Contact>, (chatId: string) => Promise<void>]>([
  ["who only asks to write", { pending: true }, (id) => contactsNow().acceptContact(id)],
  ["who is blocked", { blocked: true }, (id) => contactsNow().setBlocked(id, false)],
])("%s isn't told by their own relay that the chat is open", async (_, fields, allow) => {
  const relayOnion = `${"a".repeat(56)}.onion`;
  const chatId = await openChat(async (id) => {
    await contactsNow().changeContact(id, () => ({ ...fields, relayOnion }));
  });
  // Asking Ben's own relay for his identity would show it that the chat is open, so it has to wait
  // until he is allowed.
  expect(lookupIdentityAt).not.toHaveBeenCalled();
  await act(() => allow(chatId));
  await waitFor(() => expect(lookupIdentityAt).toHaveBeenCalledWith({ onion: relayOnion }, chatId));
});

test("a text that came while the app was away is unread, and nobody is told otherwise", async () => {
  // The screen is drawn and the message visible, but the app counts as in the background.
  const status = vi.spyOn(appState, "current").mockReturnValue("background");
  const chatId = await openChat(async () => {
    useConnection.setState({ online: true });
    usePreferences.setState({ readReceipts: true });
  }, [{ body: "hello" }]);
  const unread = () => useMessages.getState().unreadCounts[chatId] ?? 0;
  await screen.findByText("hello");
  await act(() => new Promise((resolve) => setTimeout(resolve, 100)));
  expect(sendReadReceipts).not.toHaveBeenCalled();
  expect(unread()).toBe(1);
  status.mockRestore();
  // With the real state back, the event makes the app look again. The receipt goes out and the
  // count falls from 1 to 0.
  act(() => void document.dispatchEvent(new Event("visibilitychange")));
  await waitFor(() => expect(sendReadReceipts).toHaveBeenCalledWith(chatId, ["received-0"]));
  await waitFor(() => expect(unread()).toBe(0));
  usePreferences.setState({ readReceipts: false });
});

test("what comes in quick succession is told together, also by whoever leaves at once", async () => {
  const chatId = await openChat(async () => {
    useConnection.setState({ online: true });
    usePreferences.setState({ readReceipts: true });
  }, [{ body: "first" }]);
  await waitFor(() => expect(sendReadReceipts).toHaveBeenCalledWith(chatId, ["received-0"]));
  for (const id of ["second", "third"]) {
    const message = { id, chatId, senderId: chatId, direction: "in", body: id, createdAt: 2 };
    await act(() => useMessages.getState().append(message as Message));
  }
  // Still one call, the one for the first message: the two new ones are being held back to go
  // together.
  expect(sendReadReceipts).toHaveBeenCalledTimes(1);
  // Leaving must send what is held back at once and not drop it, which is why the next check
  // doesn't wait.
  cleanup();
  expect(sendReadReceipts).toHaveBeenCalledTimes(2);
  expect(sendReadReceipts).toHaveBeenLastCalledWith(chatId, ["second", "third"]);

  const ben = useContacts.getState().get(chatId);
  // A new mount has no memory of its own of what was told, so this shows that the knowledge
  // outlasts the screen.
  if (ben) render(<ChatScreen contact={ben} {...leads} />, { wrapper: Phone });
  await screen.findByText("third");
  await act(() => new Promise((resolve) => setTimeout(resolve, 100)));
  expect(sendReadReceipts).toHaveBeenCalledTimes(2); // the next time, too, they needn't be told again
  usePreferences.setState({ readReceipts: false });
});

/**
 * The menu belongs to the focusable element around the text, not to the text itself. Of several
 * matches the first is taken, which matters once the reply strip repeats the text.
 */
const openMenuOf = (text: string) =>
  fireEvent.contextMenu(screen.getAllByText(text)[0]?.closest("[tabindex]") ?? document.body);

test("a message that its author deletes leaves the open menu and the reply strip", async () => {
  const chatId = await openChat(undefined, [{ body: "a secret" }]);
  await screen.findByText("a secret");
  openMenuOf("a secret");
  fireEvent.click(await screen.findByText("Reply"));
  // Found twice: in the message and in the strip that quotes it.
  await waitFor(() => expect(screen.getAllByText("a secret")).toHaveLength(2));
  openMenuOf("a secret");
  await screen.findByText("Copy");
  await act(() => useMessages.getState().remoteDelete(chatId, "received-0", chatId));
  await waitFor(() => expect(screen.queryByText("Copy")).toBeNull());
  // This covers the message as well as the strip, as queryByText would throw if two were left.
  expect(screen.queryByText("a secret")).toBeNull();
});

test("what may be seen only once is neither copied nor quoted", async () => {
  // The marker and the caption share one body, so a careless quote would show the caption.
  const once = {
    body: "[viewonce]\ncaption",
    type: "image",
    mediaUri: "data:image/jpeg;base64,AA",
  };
  await openChat(undefined, [once]);
  // The bubble is found by a part of its text, and its whole text is then what the helper searches
  // for.
  openMenuOf(await screen.findByText(/TAP TO VIEW/).then(({ textContent }) => textContent ?? ""));
  fireEvent.click(await screen.findByText("Reply"));
  expect(screen.queryByText("Copy")).toBeNull();
  // Once in the bubble and once in the reply strip, which names the kind of message instead of its
  // content.
  await waitFor(() => expect(screen.getAllByText("View once")).toHaveLength(2));
  expect(screen.queryByText(/caption/)).toBeNull();
});

test("a search ends though new messages keep coming, and finds those too", async () => {
  const chatId = await openChat(undefined, [{ body: "needle" }]);
  fireEvent.click(await screen.findByRole("button", { name: "Search messages" }));
  const arrive = (id: string, body: string) =>
    useMessages.getState().appendReceived({
      ...{ id, chatId, senderId: chatId, direction: "in", body },
      createdAt: Date.now(),
    });
  // Messages that don't match arrive every 50 ms. A search that began anew with each of them would
  // have no time to end.
  const lively = setInterval(() => arrive(`${Math.random()}`, "hay").catch(() => {}), 50);
  const field = screen.getByPlaceholderText<HTMLInputElement>("Search messages…");
  // The spaces are left out of the search, as "need" is found within "needle", but they stay in
  // the field.
  fireEvent.change(field, { target: { value: " need " } }); // as keyboards write a word that is picked
  screen.getByText("Searching…");
  await screen.findByText("1 of 1");
  // This one matches, so the total grows from 1 to 2 while the current result stays the first.
  await arrive("late", "another needle");
  await screen.findByText("1 of 2");
  clearInterval(lively);
  expect(field.value).toBe(" need ");
});

test("a day that has ended is no longer called today", async () => {
  const chatId = await openChat(undefined, [{ body: "late", createdAt: Date.now() }]);
  await screen.findByText("TODAY");
  await act(() => useMessages.getState().loadChat(chatId));
  onTestFinished(() => void vi.useRealTimers());
  // Only Date is faked. The timers stay real, because findBy and waitFor need them to look again.
  vi.useFakeTimers({ now: Date.now() + DAY_MS, toFake: ["Date"] });
  // Coming back to the page is the moment at which the day is looked at anew.
  act(() => void document.dispatchEvent(new Event("visibilitychange")));
  const news = { id: "new", chatId, senderId: chatId, body: "early", createdAt: Date.now() };
  await act(() => useMessages.getState().append({ ...news, direction: "in" }));
  await screen.findByText("early");
  await screen.findByText("YESTERDAY");
  // The old message has moved under yesterday and the new one stands under today, so the heading
  // occurs exactly once.
  expect(screen.getAllByText("TODAY")).toHaveLength(1);
});

/**
 * True if the text lies wholly between 150 and 860 pixels from the top of the window. A text that
 * isn't drawn gives false, so this can be polled.
 */
const inView = (text: string) => {
  const place = screen.queryByText(text)?.getBoundingClientRect();
  return Boolean(place && place.top > 150 && place.bottom < 860);
};

test("a search leaves the chat at what it has found, and ends with a text that is sent", async () => {
  const lines = Array.from({ length: 120 }, (_, place) => ({ body: `line ${place}.` }));
  await openChat(undefined, lines);
  const search = (text: string) => {
    fireEvent.click(screen.getByRole("button", { name: "Search messages" }));
    fireEvent.change(screen.getByPlaceholderText("Search messages…"), { target: { value: text } });
    return screen.findByText("1 of 1");
  };
  await search("line 7.");
  fireEvent.click(screen.getByRole("button", { name: "Close search" }));
  // The line after the match must be in view too, so the chat around it is shown and not the match
  // alone.
  await waitFor(() => expect(inView("line 7.") && inView("line 8.")).toBe(true));
  await search("line 9.");
  send("on my way");
  // Sending takes the chat from the ninth line to its end, where the last received line and the
  // new text stand together.
  await waitFor(() => expect(inView("line 119.") && inView("on my way")).toBe(true));
  expect(screen.queryByPlaceholderText("Search messages…")).toBeNull();
});

test("of thousands of matches the current one is in view", async () => {
  const chatId = await openChat();
  const matches = Array.from({ length: 3000 }, (_, place): Message => {
    const id = `match-${place}`;
    return { id, chatId, direction: "in", body: `found ${place}.`, createdAt: place };
  });
  // The search is answered with 3,000 matches directly, which spares the test storing them.
  vi.spyOn(useMessages.getState(), "searchChat").mockResolvedValue(matches);
  fireEvent.click(screen.getByRole("button", { name: "Search messages" }));
  fireEvent.change(screen.getByPlaceholderText("Search messages…"), { target: { value: "found" } });
  await waitFor(() => expect(inView("found 0.")).toBe(true));
  // Starting at match 0, thirty steps lead to match 30. They come without a pause, so the view has
  // to follow the last one.
  for (let i = 0; i < 30; i++) fireEvent.click(screen.getByRole("button", { name: "Next result" }));
  await waitFor(() => expect(inView("found 30.")).toBe(true));
});

test("a screen reader says who has written a message, and tells of a new one", async () => {
  const announce = vi.spyOn(AccessibilityInfo, "announceForAccessibility");
  // Built from local time, so the label says 6:45 in whatever time zone the test runs. Months
  // count from 0, so 4 is May.
  const createdAt = new Date(2026, 4, 3, 6, 45).getTime();
  const chatId = await openChat(undefined, [{ body: "Hello", createdAt }]);
  await screen.findByLabelText(/^Ben: Hello, 0?6:45/);
  expect(announce).toHaveBeenCalledExactlyOnceWith("Ben"); // whose chat has come
  // Ben's name has been announced already; without this the count of one below would include it.
  announce.mockClear();
  await act(() => useMessages.getState().loadChat(chatId));
  const news = { id: "new", chatId, senderId: chatId, body: "Are you there?" };
  await act(() =>
    useMessages.getState().append({ ...news, direction: "in", createdAt: Date.now() }),
  );
  await waitFor(() => expect(announce).toHaveBeenCalledExactlyOnceWith("Ben: Are you there?"));
});

test("a screen reader tells of the first message of an empty chat, and not of older ones", async () => {
  const announce = vi.spyOn(AccessibilityInfo, "announceForAccessibility");
  const chatId = await openChat();
  await screen.findByText("No messages yet. Everything is end-to-end encrypted.");
  announce.mockClear();
  // The chat holds nothing yet, so there is no earlier message to compare the new one with.
  const first = { id: "first", chatId, senderId: chatId, body: "Hello", createdAt: 5 } as const;
  await act(() => useMessages.getState().append({ ...first, direction: "in" }));
  await waitFor(() => expect(announce).toHaveBeenCalledExactlyOnceWith("Ben: Hello"));

  const show = (messages: Message[], hasOlder: boolean) =>
    act(async () =>
      useMessages.setState({ byChat: { [chatId]: messages }, hasOlder: { [chatId]: hasOlder } }),
    );
  // An emptied list that still has older messages looks much like a chat that was empty all along.
  await show([], true); // all that was loaded has expired
  await show([{ ...first, id: "older", direction: "in", body: "Long ago" }], false);
  await screen.findByText("Long ago");
  // The one call is still that for the first message: what is loaded from the past isn't news.
  expect(announce).toHaveBeenCalledOnce();
});

test("a screen reader hears of a long text what the chat shows, and can open the rest", async () => {
  // 10,000 lines of five characters each make 50,000, of which the spoken label may hold fewer
  // than 1,000.
  await openChat(undefined, [{ body: "line\n".repeat(10_000) }]);
  const spoken = (await screen.findByLabelText(/^Ben: line/)).ariaLabel ?? "";
  expect(spoken.length).toBeLessThan(1_000);
  fireEvent.click(screen.getByRole("link", { name: "Show the whole text" }));
  await screen.findByRole("button", { name: "Close" });
});

test("on a small screen the reminder leaves the line below it whole", async () => {
  const { innerWidth, innerHeight } = window;
  // The window's size is shared with later tests, so it is put back even if this one fails.
  onTestFinished(() => page.viewport(innerWidth, innerHeight));
  await page.viewport(280, 500);
  await openChat((chatId) => useContacts.getState().markVerified(chatId, false));
  await screen.findByText("Verify this contact");
  const line = screen.getByText(/^END-TO-END ENCRYPTED/);
  const { left, top, bottom } = line.getBoundingClientRect();
  // Asks which element lies on top just inside the line's upper and lower edge. Were the reminder
  // covering either, it would be found instead of the line.
  for (const y of [top + 1, bottom - 1]) {
    expect(document.elementFromPoint(left + 1, y)).toBe(line);
  }
});

test("on a narrow screen no voice note hides its speed, and no menu a reaction", async () => {
  const { innerWidth, innerHeight } = window;
  onTestFinished(() => page.viewport(innerWidth, innerHeight));
  // The size is set before the chat opens, so the first layout is already the narrow one.
  await page.viewport(280, 640);
  await openChat(undefined, [
    { body: "hello" },
    { type: "audio", body: "[audio:6s]", mediaUri: "data:audio/mp4;base64,AA" },
  ]);
  const speed = await screen.findByRole("button", { name: /^Playback speed/ });
  // Being in the page isn't enough: a button that is covered or cut off is found by its role as
  // well.
  await waitFor(() => expect(takesTap(speed)).toBe(true));
  openMenuOf("hello");
  const last = await screen.findByRole("button", { name: "React: 🙏" });
  await waitFor(() => expect(takesTap(last)).toBe(true));
});
