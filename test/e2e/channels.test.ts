/*
 * Takes a channel through its life with two phones: Olga creates it and posts, Ben joins with
 * nothing but the link, and Olga bans him. Ben sees the post only after he has added her as a
 * contact, and learns of the ban on his own screen. The link and both IDs are carried over by the
 * test itself.
 */
import type { Page } from "playwright";
import { expect, test } from "vitest";
import { servePhones } from "./phones";
import { press, takeIdentity } from "./steps";

const { openPhone, problems } = servePhones(2);

async function openChannels(page: Page, name: string): Promise<string> {
  const orvelId = await takeIdentity(page, name);
  await page.getByRole("tab", { name: /^Communities/i }).click();
  await page.getByRole("tab", { name: "Channels" }).click();
  return orvelId;
}

test("whoever has only a link reads the owner's posts after one tap, until the owner bans them", async () => {
  const [olga, ben] = await Promise.all([openPhone(0), openPhone(1)]);
  const [olgasId, bensId] = [await openChannels(olga, "Olga"), await openChannels(ben, "Ben")];

  await press(olga, "New channel");
  await olga.getByLabel("NAME").fill("News");
  await press(olga, "Create channel");
  const link = await olga.getByText(/^corvane:/).innerText();
  await olga.getByText("Copy link").click();
  await press(olga, "News");
  await olga.getByLabel("Post to the channel…").fill("Welcome");
  await press(olga, /^Send — /);
  await olga.getByText("#0").waitFor();

  await press(ben, "Join with a link");
  await ben.getByPlaceholder("corvane://channel/…").fill(link);
  await press(ben, "Join");
  await ben.getByText(/^Some posts are hidden/).waitFor();
  // Counted only after the notice has shown: before the feed is drawn, a count of 0 would prove
  // nothing.
  expect(await ben.getByText("Welcome").count()).toBe(0);
  await press(ben, `Add contact ${olgasId}`);
  await ben.getByText("Welcome").last().waitFor(); // the list behind the feed shows it, too
  expect(await ben.getByText(/^Some posts are hidden/).count()).toBe(0);

  await press(olga, "Channel info");
  // The ID is typed in lower case, so the ban reaches Ben only if the app accepts that spelling,
  // too.
  await olga.getByPlaceholder("XXX-XXXX-XXXX").fill(bensId.toLowerCase());
  await press(olga, "Ban by Orvel ID");
  await press(olga, "Ban");
  await olga.getByText("Banned").waitFor();
  await ben.getByText("The owner has removed you from this channel.").waitFor();
  expect(problems).toEqual([]);
});
