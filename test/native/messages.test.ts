/*
 * Shows messages of one contact in an open chat, and checks what a screen reader is told and what
 * a resting finger does. Native functions are replaced by spies, and the rest is read from the
 * texts, labels and commands that the app gives out. All tests share one app and one chat, which
 * each leaves open for the next. The last one also holds parts of messages that earlier ones have
 * received.
 */
import { beforeAll, expect, test, vi } from "vitest";
import type { createIdentity } from "@/crypto/identity";
import type { useNavigation } from "@/shell/navigation";
import type { useContacts } from "@/store/contacts";
import type { useMessages } from "@/store/messages";
import type { Message } from "@/types/message";
import type { AndroidApp } from "./phone";
import { settled, shows, startOnline, takeIdentity } from "./started";

/** Longer than the app waits for a finger that rests. */
const HOLD_MS = 700;
/** Longer than it takes a screen reader to be led to where it was. */
const FOCUSED_MS = 300;

let app: AndroidApp;
let chatId: string;
/**
 * Numbers the messages, so that no two in the chat have the same id.
 */
let count = 0;
beforeAll(async () => {
  app = await startOnline();
  await takeIdentity(app);
  // The contact's id and key come from the app's own generator, so that they have the form that it
  // expects of a scanned code.
  const { orvelId, publicKeyB64 } = app.inApp<typeof createIdentity>("createIdentity")("self");
  const { addFromQR } = app.inApp<typeof useContacts>("useContacts").getState();
  const { contact } = await addFromQR(orvelId, publicKeyB64, "Ann");
  chatId = contact.orvelId;
  app.inApp<typeof useNavigation>("useNavigation").setState({ stack: [{ name: "chat", contact }] });
  await shows(app, "Ann");
});

/**
 * An incoming message of Ann, whose id is also that of the chat. The given fields come last and
 * can replace any of the others.
 */
async function receive(message: Partial<Message>): Promise<void> {
  const { append } = app.inApp<typeof useMessages>("useMessages").getState();
  const id = `${++count}`;
  const fixed = { id, chatId, senderId: chatId, createdAt: Date.now(), body: "" };
  await append({ ...fixed, direction: "in", ...message });
}

test("a screen reader hears of another page, and comes back to what it has opened it with", async () => {
  const announceForAccessibility = vi.fn();
  Object.assign(app.modules.AccessibilityInfo ?? {}, { announceForAccessibility });
  const navigation = app.inApp<typeof useNavigation>("useNavigation");
  // Kept to open the chat again at the end, as the following tests expect it.
  const { stack } = navigation.getState();
  navigation.setState({ stack: [] });
  // These words stand in the chat and not in the list, so their absence tells that the page has
  // gone.
  await vi.waitFor(() => expect(app.texts()).not.toContain("E2E · VERIFIED"));
  // The label of the row goes on after the name, so the whole of it is looked up, to press the row
  // now and to find it in the focus command later.
  const row = [...app.buttons().keys()].find((words) => words.startsWith("Ann")) ?? "";
  app.buttons().get(row)?.();
  await vi.waitFor(() => expect(announceForAccessibility).toHaveBeenCalledWith("Ann"));
  navigation.setState({ stack: [] });
  await vi.waitFor(() => expect(app.commands).toContain(`focus ${row}`));
  navigation.setState({ stack });
});

test("another tab says its name, and the focus stays off the button that led away from it", async () => {
  const announceForAccessibility = vi.fn();
  Object.assign(app.modules.AccessibilityInfo ?? {}, { announceForAccessibility });
  const navigation = app.inApp<typeof useNavigation>("useNavigation");
  const { stack } = navigation.getState();
  navigation.setState({ stack: [] });
  await vi.waitFor(() => expect(app.texts()).not.toContain("E2E · VERIFIED"));
  // Commands pile up over the tests. Those from before this point, such as the focus on the row,
  // must not count.
  const { length } = app.commands;
  for (const tab of ["COMMUNITIES", "CHATS"]) {
    app.press(tab);
    await vi.waitFor(() => expect(announceForAccessibility).toHaveBeenCalledWith(tab));
  }
  // That something doesn't happen can be checked only after the time in which it would have.
  await new Promise((resolve) => setTimeout(resolve, FOCUSED_MS));
  expect(app.commands.slice(length).filter((one) => one.includes("COMMUNITIES"))).toEqual([]);
  navigation.setState({ stack });
});

test("links, mentions and formatted words are shown", async () => {
  await receive({ body: "@anna see https://a.example/x now, it is *bold*" });
  await shows(app, "now, it is");
  // The text comes as one piece in spite of its links, and without the asterisks.
  expect(app.words()).toContain("@anna see https://a.example/x now, it is bold");
});

test("a screen reader says what is written under a picture, and whose card it is", async () => {
  await receive({ body: "At the sea", type: "image", mediaUri: "file:///sea.jpg" });
  await receive({ body: "[contact:Carla:ABC-DEFG-HJKM]" });
  await shows(app, "Carla");
  const labels = app.words().filter((words) => words.startsWith("Ann: "));
  // The caption follows the kind of message, and after the comma there has to be something more.
  expect(labels).toContainEqual(expect.stringMatching(/^Ann: Image: At the sea, \S+/));
  expect(labels).toContainEqual(expect.stringMatching(/^Ann: 👤 Contact: Carla, \S+/));
});

test("a finger that rests on a link of a text in its own window opens neither the link nor a menu", async () => {
  const openURL = vi.fn();
  Object.assign(app.modules.IntentAndroid ?? {}, { openURL });
  // The link comes after 120 lines, too far down for the chat, which cuts the text and offers a
  // window for the whole of it.
  await receive({ body: `${"line\n".repeat(120)}https://a.example/end` });
  await shows(app, "Show the whole text");
  app.press("Show the whole text");
  await shows(app, "https://a.example/end");
  await settled();
  await app.hold("https://a.example/end", HOLD_MS);
  // Gives a menu or a link time to open, or the two checks below would pass too early.
  await settled();
  expect(app.texts()).not.toContain("Reply");
  expect(openURL).not.toHaveBeenCalled();
  app.press("Close");
  // The window has to be gone before the next test holds something in the chat.
  await vi.waitFor(() => expect(app.words()).not.toContain("Close"));
});

test("a finger that rests on a link or on a button in a message opens the message's menu", async () => {
  const openURL = vi.fn();
  Object.assign(app.modules.IntentAndroid ?? {}, { openURL });
  await receive({ body: "[audio:5s]", type: "audio", mediaUri: "file:///voice.m4a" });
  await shows(app, "00:05");
  // The link and the card come from messages of earlier tests, the last two from the voice message
  // above. This test can't run alone.
  for (const part of ["https://a.example/x", "ADD CONTACT", "Play", "1×"]) {
    await settled();
    await app.hold(part, HOLD_MS);
    await shows(app, "Reply");
    app.press("Reply"); // which closes it
    await vi.waitFor(() => expect(app.texts()).not.toContain("Reply"));
  }
  // Covers all four holds, since the spy is set once before them.
  expect(openURL).not.toHaveBeenCalled();
});
