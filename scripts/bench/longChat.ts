import type { Page } from "playwright";
import type { deriveOrvelId } from "@/crypto/orvelId";
import type { nacl } from "@/crypto/primitives";
import type { withDb } from "@/db/local";
import type { toMessageRow } from "@/db/messages/rows";
import type { replaceRow } from "@/db/rows";
import type { useContacts } from "@/store/contacts";
import type { useMessages } from "@/store/messages";
import type { toB64 } from "@/utils/encoding";
import { framesDuring } from "./frames";
import { type BenchResult, middleOf } from "./measure";

const LONG = { name: "Long", messages: 100_000 };
const SHORT = { name: "Short", messages: 100 };
const OPENINGS = 11;

/** A contact with whom the user has exchanged so many messages. */
const addChat = (page: Page, chat: typeof LONG) =>
  page.evaluate(async ({ name, messages }) => {
    const { publicKey } = inApp<typeof nacl>("nacl").box.keyPair();
    const orvelId = inApp<typeof deriveOrvelId>("deriveOrvelId")(publicKey);
    const publicKeyB64 = inApp<typeof toB64>("toB64")(publicKey);
    const contact = { orvelId, publicKeyB64, name, profileName: name, verified: true, addedAt: 1 };
    await inApp<typeof useContacts>("useContacts").getState().addContact(contact);
    const rowOf = inApp<typeof toMessageRow>("toMessageRow");
    const replace = inApp<typeof replaceRow>("replaceRow");
    const firstAt = Date.now() - messages * 60_000;
    await inApp<typeof withDb>("withDb")(async (db) => {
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
    await inApp<typeof useMessages>("useMessages").getState().loadChatList();
  }, chat);

/** From the tap on its row to the first frame with its newest message. */
async function openingMs(page: Page, { name, messages }: typeof LONG): Promise<number> {
  const row = page.getByRole("button").filter({ hasText: `${name} ${messages}:` });
  const ms = await row.evaluate(async (button, newest) => {
    const isThere = () =>
      [...document.querySelectorAll("[data-testid=message]")].some((message) =>
        message.textContent?.startsWith(newest),
      );
    const start = performance.now();
    (button as HTMLElement).click();
    while (!isThere()) await new Promise(requestAnimationFrame);
    return performance.now() - start;
  }, `${name} ${messages}:`);
  await page.waitForTimeout(400); // the screen is still coming in
  return ms;
}

/** The page shows the list of chats. */
export async function benchLongChat(page: Page): Promise<BenchResult[]> {
  const results: BenchResult[] = [];
  const add = (name: string, ms: number) => results.push({ name, micros: ms * 1000 });
  for (const chat of [SHORT, LONG]) await addChat(page, chat);
  const back = () => page.getByRole("button", { name: "Back", exact: true }).click();

  for (const chat of [SHORT, LONG]) {
    const times: number[] = [];
    for (let i = 0; i < OPENINGS; i++) {
      times.push(await openingMs(page, chat));
      await back();
    }
    add(`opening a chat of ${chat.messages.toLocaleString("en")}`, middleOf(times));
  }

  await openingMs(page, LONG);
  const scrolling = await framesDuring(page, async () => {
    await page.mouse.move(200, 500);
    for (let i = 0; i < 60; i++) {
      await page.mouse.wheel(0, -120);
      await page.waitForTimeout(30);
    }
  });
  add("a frame while its older messages scroll by (aim: 17 ms)", middleOf(scrolling));
  const typing = await framesDuring(page, () =>
    page
      .getByLabel("Campo de mensaje")
      .pressSequentially("A text of forty letters, typed quickly.", { delay: 40 }),
  );
  add("a frame while somebody types (aim: 17 ms)", middleOf(typing));
  await page.getByLabel("Campo de mensaje").fill("");
  await back();
  return results;
}
