/*
 * Takes a second profile through its whole life on one phone. Anna and Ben each take an identity
 * and exchange a message; then Anna makes a profile, switches back to the first, and deletes both,
 * one after the other. Every step starts on the screen where the one before ended, so their order
 * matters. The relay is slowed at two points, so that what shows only in between can be seen. At
 * the end the phone is set up anew and writes to Ben again, and `problems` must still be empty.
 */
import type { Page } from "playwright";
import { expect, test } from "vitest";
import { servePhones } from "./phones";
import { addFirstContact, press, takeIdentity, write } from "./steps";

/** Two people on one phone, whose relay takes its time. */

const SLOW_MS = 1_500;

const { openPhone, problems, relay } = servePhones(2);

const tab = (page: Page, name: string) => page.getByRole("tab", { name });

async function openOwnProfile(page: Page): Promise<void> {
  await tab(page, "PRIVACY").click();
  // The button is known by the ID on it, such as ABC-D123-4567, since each run makes another one.
  await page.getByRole("button", { name: /[0-9A-Z]{3}-[0-9A-Z]{4}-[0-9A-Z]{4}/ }).click();
}

test("a second profile is made, switched from and left behind by a deletion", async () => {
  const [anna, ben] = await Promise.all([openPhone(0), openPhone(1)]);
  const [, benId] = await Promise.all([takeIdentity(anna, "Anna"), takeIdentity(ben, "Ben")]);
  await addFirstContact(anna, benId);
  await write(anna, "Hello Ben");
  await ben.getByText("Hello Ben").waitFor();
  await press(anna, "Back");

  await openOwnProfile(anna);
  await press(anna, /^Isolated profiles/);
  await anna.getByRole("button", { name: "Create new profile" }).first().click();
  await anna.getByLabel("Profile name").fill("Work");
  await press(anna, "Continue to the colour step");
  await press(anna, "Confirm and create profile");
  await anna.getByText("Your first conversation").waitFor();

  // Set before the switch begins: the waits below must see ACTIVE PROFILE both come and go.
  relay().spoil("mailbox:push:endpoint", { delayMs: SLOW_MS });
  await tab(anna, "PRIVACY").hover();
  // Held down instead of clicked, until the menu has opened.
  await anna.mouse.down();
  await anna.getByText("CHANGE PROFILE").waitFor(); // however long a busy machine takes
  await anna.mouse.up();
  await press(anna, "Switch to Anna");
  await anna.getByText("ACTIVE PROFILE").waitFor();
  await anna.getByText("ACTIVE PROFILE").waitFor({ state: "detached" });
  expect(await anna.getByText("Hello Ben").count()).toBe(1); // no wait: it is there already

  await openOwnProfile(anna);
  await press(anna, /^Delete this identity/);
  await press(anna, "Continue");
  await press(anna, /^Delete forever/);
  relay().spoil("DELETE /identity/:id", { delayMs: SLOW_MS });
  await press(anna, "Delete account");
  await anna.getByText("Deleting…").waitFor();
  await anna.keyboard.press("Escape");
  // 500 of the 1500 ms: Escape has had time to act, but the relay's answer is still on its way, so
  // a notice that still shows has withstood the key.
  await anna.waitForTimeout(SLOW_MS / 3);
  expect(await anna.getByText("Deleting…").count()).toBe(1);
  await anna.getByText('You are now on "Work".').waitFor();
  await press(anna, "OK");

  await anna.reload();
  await tab(anna, "PRIVACY").click();
  await anna.getByRole("button", { name: /^Work/ }).click();
  // The last profile goes without the Continue step that the first deletion had.
  await press(anna, /^Delete this identity/);
  await press(anna, /^Delete forever/);
  await press(anna, "Delete account");
  await takeIdentity(anna, "Somebody"); // a phone as new, which its relay takes in
  await addFirstContact(anna, benId);
  await write(anna, "Do we know each other?");
  await ben.getByText("Do we know each other?").waitFor();
  expect(problems).toEqual([]);
});
