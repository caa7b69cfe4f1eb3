/*
 * Plays a user who types, taps and goes back in the running app, and checks when the keyboard
 * stays, when it closes and which page the back key leaves. Pages are opened directly through the
 * app's navigation, while fields and buttons are mostly reached by `tap`, which waits for their
 * text first. All tests share one app and one identity; only the open pages are put back between
 * them, so contacts and groups pile up and each test uses names of its own.
 */
import { setTimeout as pause } from "node:timers/promises";
import { beforeAll, beforeEach, expect, test } from "vitest";
import type { createIdentity } from "@/crypto/identity";
import type { goHome, push, selectTab, useNavigation } from "@/shell/navigation";
import type { useContacts } from "@/store/contacts";
import type { useGroups } from "@/store/groups";
import { until } from "../phones/until";
import type { AndroidApp } from "./phone";
import { shows, startOnline, takeIdentity } from "./started";

let app: AndroidApp;
beforeAll(async () => {
  app = await startOnline();
  await takeIdentity(app);
});

async function openChat(name: string): Promise<void> {
  const { orvelId, publicKeyB64 } = app.inApp<typeof createIdentity>("createIdentity")("self");
  const { addFromQR } = app.inApp<typeof useContacts>("useContacts").getState();
  // The contact gets the app's own id and key, so no second identity is needed; the name alone
  // tells the chats apart.
  const { contact } = await addFromQR(orvelId, publicKeyB64, name);
  open({ name: "chat", contact });
}

/** Until then the second tap of a double tap could still come. */
const SETTLED_MS = 500;
const openPages = () =>
  app
    .inApp<typeof useNavigation>("useNavigation")
    .getState()
    .stack.map(({ name }) => name);
const open: typeof push = (route) => app.inApp<typeof push>("push")(route);
async function tap(text: string): Promise<void> {
  await until(() => app.words().includes(text));
  // Without the pause, a tap soon after another could count as the second half of a double tap.
  await pause(SETTLED_MS);
  app.touch(text);
}
const pressBack = () => app.emit("hardwareBackPress", {});

// Pages left open by one test would still be in the stack in the next, and the last test compares
// the whole stack.
beforeEach(() => app.inApp<typeof goHome>("goHome")());

test("the keyboard closes with the page that it writes to", async () => {
  await openChat("Ben");
  await tap("Message field");
  app.type("Hello");
  open({ name: "profile" });
  await shows(app, "Identities & keys");
  await pause(SETTLED_MS);
  expect(app.keyboard()).toBeUndefined();
  pressBack();
  await tap("Message field");
  // The draft outlives the page that covered it: the field still has what was typed before.
  expect(app.keyboard()).toMatchObject({ text: "Hello" });
});

test("a dialog keeps the keyboard open, and its button needs one tap", async () => {
  app.inApp<typeof selectTab>("selectTab")("groups");
  await tap("Channels");
  await tap("Join with a link");
  await until(() => app.keyboard() !== undefined);
  await pause(SETTLED_MS);
  app.type("corvane://channel/none");
  await pause(0);
  // A single touch, without the waiting of `tap`. If it only closed the keyboard, the dialog
  // expected next would not appear.
  app.touch("Join");
  await shows(app, "Invalid invite");
  app.press("OK");
});

test("so do the buttons beside a field, and those of a menu", async () => {
  const { createGroup } = app.inApp<typeof useGroups>("useGroups").getState();
  const group = await createGroup("Friends", [], "#05b875");
  open({ name: "groupPosts", group });
  await tap("Write the announcement…");
  await until(() => app.keyboard() !== undefined);
  await tap("POLL");
  await shows(app, "ATTACHED POLL · ANONYMOUS VOTE");
  await tap("Cancel");

  await openChat("Emil");
  await tap("Message field");
  app.type("See you");
  await tap("Send message");
  await shows(app, "See you");
  // Longer than the 500 ms after which React Native by default takes a touch for a long press, so
  // the menu opens.
  await app.hold("See you", 800);
  expect(app.keyboard()).toBeDefined();
  await tap("Reply");
  // The menu goes after one tap, so that tap reached its button although the keyboard was open.
  await until(() => !app.words().includes("Reply"));
});

test("naming a member takes one tap, and the keyboard stays", async () => {
  const { orvelId, publicKeyB64 } = app.inApp<typeof createIdentity>("createIdentity")("self");
  await app
    .inApp<typeof useContacts>("useContacts")
    .getState()
    .addFromQR(orvelId, publicKeyB64, "Ivy");
  const { createGroup } = app.inApp<typeof useGroups>("useGroups").getState();
  open({ name: "groupChat", group: await createGroup("Chess", [orvelId], "#05b875") });
  await tap("Message field");
  app.type("Hello @");
  await tap("@Ivy");
  // The list shows the name, but the text gets the id and a space after the "@" already typed.
  expect(app.keyboard()).toMatchObject({ text: `Hello @${orvelId} ` });
});

// `inside` is a text that is there only while the search or the picker is open, so its going shows
// that it closed.
test.each([
  ["search", "Search messages", "Close search"],
  ["GIFs", "Open GIF picker", "Search GIFs"],
])("the back key closes a chat's %s before the chat", async (_, button, inside) => {
  await openChat("Grace");
  await tap(button);
  await until(() => app.words().includes(inside));
  pressBack();
  await until(() => !app.words().includes(inside));
  // The first back press must leave the chat in the stack; the second empties it.
  expect(openPages()).toEqual(["chat"]);
  pressBack();
  expect(openPages()).toEqual([]);
});
