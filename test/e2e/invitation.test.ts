/*
 * Takes the text that Anna's app shares and carries it by clipboard alone to three new phones, one
 * for each language. Each of them creates an identity, pastes the invitation, opens the chat and
 * writes, and Anna has to receive it. Buttons are found by the app's own translations, so the same
 * steps serve all three languages.
 */
import type { Locator, Page } from "playwright";
import { expect, test } from "vitest";
import { en } from "@/i18n/en";
import { es } from "@/i18n/es";
import { it } from "@/i18n/it";
import { servePhones } from "./phones";
import { press, takeIdentity } from "./steps";

/** Somebody got an invitation as a text, and has nothing else to go by. */

const { openPhone } = servePhones(4);

/** What "Share" hands to the other app, word for word. */
async function shareInvitation(page: Page): Promise<string> {
  let shared = "";
  await page.exposeFunction("take", (text: string) => {
    shared = text;
  });
  // Replaces the browser's share function: the text goes through `take` into `shared`. It may
  // arrive some time after the press, hence the polling below.
  await page.evaluate("navigator.share = ({ text }) => take(text)");
  await press(page, "Add my first contact");
  await press(page, /^Invite link/);
  await press(page, "Share invite link");
  await expect.poll(() => shared).toContain("/a#");
  await press(page, "Back");
  await press(page, "Back");
  return shared;
}

/** Whether a field shows its hint, and all of it. */
const hasWholeHint = (field: Locator): Promise<boolean> =>
  field.evaluate((element) => {
    const { placeholder, clientWidth } = element as HTMLTextAreaElement;
    const { font, paddingLeft, paddingRight } = getComputedStyle(element);
    const brush = document.createElement("canvas").getContext("2d");
    if (!brush) throw new Error("nothing to measure with");
    brush.font = font;
    const { width } = brush.measureText(placeholder);
    // `clientWidth` includes the padding: 300 with 12 on either side leaves 276 for the hint. A
    // measured width of 0 means that there is no hint, which fails as well.
    const roomPx = clientWidth - Number.parseFloat(paddingLeft) - Number.parseFloat(paddingRight);
    return width > 0 && width <= roomPx;
  });

test("an invitation leads to a chat by copy and paste alone, in every language, on a small phone", async () => {
  const anna = await openPhone(0);
  await takeIdentity(anna, "Anna");
  const invitation = await shareInvitation(anna);
  // Phone 0 is Anna's, so the three languages take phones 1 to 3.
  for (const [i, [locale, words]] of Object.entries({ en, it, es }).entries()) {
    const page = await openPhone(i + 1, { locale, viewport: { width: 360, height: 640 } });
    const { onboarding, addContact, home, firstContact } = words;
    const tap = (name: string) => page.getByRole("button", { name }).first().click();
    // Granted before the clipboard is filled here and before the app's paste button reads it;
    // otherwise the browser could refuse or ask.
    await page.context().grantPermissions(["clipboard-read", "clipboard-write"]);
    await page.evaluate((text) => navigator.clipboard.writeText(text), invitation);
    await tap(onboarding.generateBtn);
    await tap(onboarding.continueBtn);
    await tap(onboarding.skipNickname);
    await tap(home.addFirstContact);
    await tap(addContact.idLabel);
    await tap(addContact.pasteA11y);
    await tap(addContact.addBtn);
    await tap(firstContact.openChat);
    const field = page.getByRole("textbox").last();
    expect(await hasWholeHint(field)).toBe(true);
    await field.fill(`Hello, ${locale}`);
    await page.keyboard.press("Enter");
    await anna.getByText(`Hello, ${locale}`).waitFor();
  }
});
