/*
 * Runs the chat screen of the Android app on one chat of numbered messages and reads those numbers
 * back from the rows in view. The tests share the app, the contact and the counter `newest`, and
 * messages that one of them adds stay for the next. The search test counts on exactly 200
 * messages, so it has to run before those that add more.
 */
import { setTimeout as pause } from "node:timers/promises";
import { beforeAll, beforeEach, expect, test, vi } from "vitest";
import type { createIdentity } from "@/crypto/identity";
import type { useNavigation } from "@/shell/navigation";
import type { useContacts } from "@/store/contacts";
import type { useMessages } from "@/store/messages";
import type { Contact } from "@/types/contact";
import { until } from "../phones/until";
import { beginDrag, drag, rowsInView } from "./lists";
import type { AndroidApp } from "./phone";
import { settled, shows, startOnline, takeIdentity } from "./started";

// Vitest lifts this above the imports, so the app starts on a renderer with lists. The helper is
// imported inside, as nothing from above can be used yet.
vi.mock("./fabric", async (original) => (await import("./lists")).withLists(await original()));

/** Several pages. */
const TOTAL = 200;
const PINNED = 60;

let app: AndroidApp;
let ann: Contact;
let newest = 0;

const messages = () => app.inApp<typeof useMessages>("useMessages").getState();
async function arrive(text?: string): Promise<void> {
  newest += 1;
  const { orvelId } = ann;
  // Without a given text, each fifth message is a match for the search: 40 among the first 200.
  // The others differ in length: No 9 says it twice, as 9 % 7 is 2, and No 14 not at all.
  const body = `No ${newest}. ${text ?? (newest % 5 === 0 ? "Tea?" : "Yes ".repeat(newest % 7))}`;
  const message = { id: `${newest}`, chatId: orvelId, senderId: orvelId, createdAt: newest };
  await messages().append({ ...message, direction: "in", body });
}
/** It is left before, if it was open. */
async function openChat(): Promise<void> {
  const { setState } = app.inApp<typeof useNavigation>("useNavigation");
  setState({ stack: [] });
  // Without this wait React could draw only the second stack and keep the old chat, with its place
  // in the list.
  await until(() => !app.words().includes("Message field"));
  setState({ stack: [{ name: "chat", contact: ann }] });
}
/** The numbers of the messages on the screen. */
const inView = () => rowsInView().map((text) => Number(/No (\d+)/.exec(text)?.[1]));

async function showPinned(): Promise<void> {
  await shows(app, "PINNED MESSAGE");
  await settled();
  app.touch("PINNED MESSAGE");
  await until(() => inView().includes(PINNED));
}

beforeAll(async () => {
  app = await startOnline();
  await takeIdentity(app);
  const { orvelId, publicKeyB64 } = app.inApp<typeof createIdentity>("createIdentity")("self");
  const { addFromQR } = app.inApp<typeof useContacts>("useContacts").getState();
  ann = (await addFromQR(orvelId, publicKeyB64, "Ann")).contact;
  while (newest < TOTAL) await arrive();
  await messages().togglePin(orvelId, `${PINNED}`);
});
beforeEach(openChat);

test("after each letter a search shows the match that it counts", async () => {
  await shows(app, `No ${newest}.`);
  await settled();
  app.touch("Search messages");
  await until(() => app.keyboard()?.field === "Search messages…");
  for (const letter of "tea") {
    app.type(letter);
    // "t", "te" and "tea" match the same 40 messages, so what the letter before left on screen
    // would pass too. The pause gives the app a turn first.
    await pause(0);
    await until(() => app.texts().join("").includes("1 of 40") && inView().includes(5));
  }
});

test("a chat that was left at an old message follows what comes while it is opened again", async () => {
  await showPinned();
  await openChat();
  await until(() => inView().includes(newest));
  for (let i = 0; i < 5; i++) await arrive();
  await until(() => inView().includes(newest));
});

test("whoever reads on from an old message to the end misses none", async () => {
  await showPinned();
  const seen = new Set<number>();
  beginDrag();
  await until(() => {
    // Each check drags a little further, and the numbers are collected after each step, so a row
    // that is skipped on the way is missing from `seen`.
    drag(-30);
    for (const number of inView()) seen.add(number);
    return seen.has(newest);
  });
  const all = Array.from({ length: newest }, (_, place) => place + 1);
  // Of 1 to `newest`, the slice drops 1 to 60 and leaves 61 and up.
  expect(all.slice(PINNED).filter((number) => !seen.has(number))).toEqual([]);
});

test("a chat at its end follows messages that come faster than it glides to them", async () => {
  const long = "Yes ".repeat(25);
  for (let i = 0; i < 30; i++) await arrive(long);
  await openChat(); // it draws only some of them, and isn't higher with others
  await until(() => inView().includes(newest));
  for (let i = 0; i < 20; i++) {
    await arrive(long);
    await until(() => inView().includes(newest));
  }
  await until(() => !app.words().includes("Go to the latest message"));
});
