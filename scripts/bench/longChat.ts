/*
 * Puts a short and a long chat into the running app and times opening them, scrolling and typing.
 * The imports from the app are types only: the code given to `evaluate` runs in the page and gets
 * the real functions there by name, through `inApp`. The chats are written straight to the
 * database, so the stores must load their list again before a chat can be tapped.
 */
import type { Page } from "playwright";
import type { deriveOrvelId } from "@/crypto/orvelId";
import type { nacl } from "@/crypto/primitives";
import type { withDb } from "@/db/local";
import type { toMessageRow } from "@/db/messages/rows";
import type { replaceRow } from "@/db/rows";
import type { useContacts } from "@/store/contacts";
import type { resetMessages, useMessages } from "@/store/messages";
import type { toB64 } from "@/utils/encoding";
import { framesDuring } from "./frames";
import { type BenchResult, feltOf } from "./measure";

const LONG = { name: "Long", messages: 100_000 };
const SHORT = { name: "Short", messages: 100 };
const OPENINGS = 11;

/** Contacts with whom the user has exchanged so many messages. */
export async function addChats(page: Page, chats: readonly (typeof LONG)[]): Promise<void> {
  for (const chat of chats) await addChat(page, chat);
  // Once after all chats, as rows that bypass the store don't show in its list by themselves.
  await page.evaluate(() => inApp<typeof useMessages>("useMessages").getState().loadChatList());
}

/**
 * Runs wholly in the page, so it can use nothing from this module but its argument, which must be
 * plain data.
 */
const addChat = (page: Page, chat: typeof LONG) =>
  page.evaluate(async ({ name, messages }) => {
    // A real key pair, as the contact's id is derived from the public key.
    const { publicKey } = inApp<typeof nacl>("nacl").box.keyPair();
    const orvelId = inApp<typeof deriveOrvelId>("deriveOrvelId")(publicKey);
    const publicKeyB64 = inApp<typeof toB64>("toB64")(publicKey);
    const contact = { orvelId, publicKeyB64, name, profileName: name, verified: true, addedAt: 1 };
    await inApp<typeof useContacts>("useContacts").getState().addContact(contact);
    const rowOf = inApp<typeof toMessageRow>("toMessageRow");
    const replace = inApp<typeof replaceRow>("replaceRow");
    // One message a minute, the newest a minute ago: 100,000 of them reach back about 69 days.
    const firstAt = Date.now() - messages * 60_000;
    await inApp<typeof withDb>("withDb")(async (db) => {
      // One transaction, as a commit for each of 100,000 rows would take far longer.
      await db.execute("BEGIN");
      for (let i = 0; i < messages; i++) {
        const row = await rowOf({
          id: `${name} ${i}`,
          chatId: orvelId,
          direction: i % 3 === 0 ? "out" : "in",
          body: `${name} ${i + 1}: the train was late again, *so* let's meet at half past seven.`,
          createdAt: firstAt + i * 60_000,
          deliveryStatus: "read",
        });
        await replace(db, "messages", row);
      }
      await db.execute("COMMIT");
    });
  }, chat);

/** As after a start: the next chat that is opened comes from the database. */
const forgetMessages = (page: Page) =>
  page.evaluate(async () => {
    // The list is loaded again after the reset, because `openingMs` needs the row of the chat to
    // tap on.
    inApp<typeof resetMessages>("resetMessages")();
    await inApp<typeof useMessages>("useMessages").getState().loadChatList();
  });

/** From the tap on its row to the first frame with its newest message. */
async function openingMs(page: Page, { name, messages }: typeof LONG): Promise<number> {
  // Bodies count from 1, so the newest of 100 messages begins with "Short 100:". The row is found
  // by that text, and the same text tells when the chat is there.
  const row = page.getByRole("button").filter({ hasText: `${name} ${messages}:` });
  // Clock and click are both in the page, so the way between the test and the browser isn't
  // counted.
  const ms = await row.evaluate(async (button, newest) => {
    const isThere = () =>
      [...document.querySelectorAll("[data-testid=message]")].some((message) =>
        message.textContent?.startsWith(newest),
      );
    const start = performance.now();
    (button as HTMLElement).click();
    // Looks once a frame; a message that is there at once costs no wait.
    while (!isThere()) await new Promise(requestAnimationFrame);
    return performance.now() - start;
  }, `${name} ${messages}:`);
  await page.waitForTimeout(400); // the screen is still coming in
  return ms;
}

/** The page shows the list of chats. */
export async function benchLongChat(page: Page): Promise<BenchResult[]> {
  const results: BenchResult[] = [];
  await addChats(page, [SHORT, LONG]);
  const back = () => page.getByRole("button", { name: "Back", exact: true }).click();

  for (const chat of [SHORT, LONG]) {
    const times: number[] = [];
    for (let i = 0; i < OPENINGS; i++) {
      // Before every opening, or only the first would read from the database.
      await forgetMessages(page);
      times.push(await openingMs(page, chat));
      await back();
    }
    results.push(...feltOf(`opening a chat of ${chat.messages.toLocaleString("en")}`, times));
  }

  await openingMs(page, LONG);
  const scrolling = await framesDuring(page, async () => {
    // The wheel acts on what is under the mouse, so it has to be over the messages first.
    await page.mouse.move(200, 500);
    // 60 turns of 120 pixels upwards, 7,200 in all, over at least 1.8 s.
    for (let i = 0; i < 60; i++) {
      await page.mouse.wheel(0, -120);
      await page.waitForTimeout(30);
    }
  });
  results.push(...feltOf("a frame while its older messages scroll by", scrolling));
  const typing = await framesDuring(page, () =>
    page
      .getByLabel("Message field")
      .pressSequentially("A text of forty letters, typed quickly.", { delay: 40 }),
  );
  results.push(...feltOf("a frame while somebody types", typing));
  // Leaves no half-written text behind, and the page on the list of chats, where it began.
  await page.getByLabel("Message field").fill("");
  await back();
  return results;
}
