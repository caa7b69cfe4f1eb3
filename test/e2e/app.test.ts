/*
 * Plays journeys through the web app in browser pages: two people chatting, a second tab, a slow
 * start and a wide window. Each test gets its pages from `openPhone` by number and drives them by
 * visible texts and roles, with shared steps for what recurs. The chat test ends with a look at
 * `problems`, which has to be empty.
 */
import { expect, test } from "vitest";
import { servePhones } from "./phones";
import { acceptRequest, addFirstContact, message, takeIdentity, write } from "./steps";

/** The built web app, as people use it: each port is a phone of its own. */

const { openPhone, problems } = servePhones(2);

test("two phones find each other and talk, also after a reload", async () => {
  const [anna, ben] = await Promise.all([openPhone(0), openPhone(1)]);
  const [, benId] = await Promise.all([takeIdentity(anna, "Anna"), takeIdentity(ben, "Ben")]);
  await addFirstContact(anna, benId);
  await write(anna, "Hello Ben");
  await acceptRequest(ben, "Hello Ben");
  await write(ben, "Hello Anna");
  await message(anna, "Hello Anna").waitFor();
  await message(anna, "Hello Ben").getByLabel("delivered").waitFor();

  await Promise.all([anna.reload(), ben.reload()]);
  await Promise.all([
    anna.getByText("Ben").click(),
    ben.getByText("Anna", { exact: true }).click(),
  ]);
  await message(anna, "Hello Anna").waitFor();
  await write(anna, "Still there?");
  await message(ben, "Still there?").waitFor();
  await message(ben, "Hello Ben").waitFor();
  // "Hello Ben", "Hello Anna" and "Still there?" make three: a reload that lost a message or
  // showed one twice would change the count.
  expect(await ben.getByTestId("message").count()).toBe(3);
  expect(problems).toEqual([]);
});

test("a second tab of the same phone is refused, and leaves the first one alone", async () => {
  const page = await openPhone(0);
  await takeIdentity(page);
  const second = await page.context().newPage();
  await second.goto(page.url());
  await second.getByRole("heading", { name: "Corvane is open in another tab" }).waitFor();
  await page.getByRole("button", { name: "Add my first contact" }).waitFor();
});

test("a page that stands still while it starts isn't taken for a second tab", async () => {
  const page = await openPhone(1);
  await page.addInitScript(() => {
    const request = LockManager.prototype.request as (...asked: unknown[]) => Promise<unknown>;
    LockManager.prototype.request = function (...asked: unknown[]) {
      // A microtask runs when the calling code has returned, so the lock is asked for first; then
      // the page's thread stands still for two seconds before it can handle the answer.
      queueMicrotask(() => {
        const end = Date.now() + 2_000;
        while (Date.now() < end);
      });
      return request.apply(this, asked);
    };
  });
  await page.reload();
  await page.getByRole("button", { name: "Generate my identity" }).waitFor();
});

test("on a wide screen the app stands in a column of a phone's width", async () => {
  const page = await openPhone(1);
  await page.setViewportSize({ width: 1400, height: 900 });
  const box = await page.getByRole("button", { name: "Generate my identity" }).boundingBox();
  expect(box?.width).toBeLessThan(480);
  // The middle of the button has to be the middle of the window, 1400 / 2 = 700: a button 400 wide
  // would start at 500.
  expect(Math.round((box?.x ?? 0) + (box?.width ?? 0) / 2)).toBe(700);
});
