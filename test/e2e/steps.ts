import type { Page } from "playwright";

/** What a person does in the app, one thing at a time. */

export const press = (page: Page, name: string | RegExp): Promise<void> =>
  page.getByRole("button", { name, exact: true }).click();

/** From the first page of a new phone to the list of chats. Gives the own Orvel ID. */
export async function takeIdentity(page: Page, name = "Anna"): Promise<string> {
  await press(page, "Generate my identity");
  const orvelId = await page.getByTestId("own-id").innerText();
  await press(page, /^Continue/);
  await page.getByRole("textbox").fill(name);
  await press(page, /^Continue/);
  await page.getByRole("button", { name: "Add my first contact" }).waitFor();
  return orvelId;
}

/** From the empty list of chats to the first one. */
export async function addFirstContact(page: Page, orvelId: string): Promise<void> {
  await press(page, "Add my first contact");
  await press(page, /^By Orvel ID/);
  await page.getByLabel("ORVEL ID").fill(orvelId);
  await press(page, "Add contact");
  await press(page, "Open chat");
}

/** Opens the chat whose newest message this is, and answers whoever only asks to write. */
export async function acceptRequest(page: Page, text: string): Promise<void> {
  await page.getByText(text).click();
  await press(page, "Accept");
}

export async function write(page: Page, text: string): Promise<void> {
  await page.getByLabel("Message field").fill(text);
  await page.keyboard.press("Enter");
}

export const message = (page: Page, text: string) =>
  page.getByTestId("message").filter({ hasText: text });
