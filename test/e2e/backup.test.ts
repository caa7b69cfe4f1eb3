/*
 * Follows one backup from the phone that exports it to a fresh one that restores it. Anna writes
 * to Ben, sets out to delete her identity, exports the backup offered on the way, and her page is
 * closed; a third phone then reads the file. Ben is there as the contact whose chat has to come
 * back.
 */
import type { Page } from "playwright";
import { expect, test } from "vitest";
import { servePhones } from "./phones";
import { addFirstContact, press, takeIdentity, write } from "./steps";

const { openPhone, problems } = servePhones(3);

async function decrypt(page: Page, passphrase: string): Promise<void> {
  await page.getByLabel("Passphrase", { exact: true }).fill(passphrase);
  await press(page, "Decrypt & restore");
}

test("the backup offered before a deletion opens on a new phone", async () => {
  const [anna, ben] = await Promise.all([openPhone(0), openPhone(1)]);
  const [annaId, benId] = await Promise.all([takeIdentity(anna, "Anna"), takeIdentity(ben, "Ben")]);
  await addFirstContact(anna, benId);
  await write(anna, "Hello Ben");
  await ben.getByText("Hello Ben").waitFor();
  await press(anna, "Back");
  await anna.getByRole("tab", { name: "PRIVACY" }).click();
  await anna.getByRole("button", { name: annaId }).click();
  await press(anna, /^Delete this identity/);
  await press(anna, /^Remove from this device/);
  await press(anna, "Make a backup now");
  await press(anna, "Create encrypted backup");
  await anna.getByLabel("Passphrase", { exact: true }).fill("a horse in the rain");
  await anna.getByLabel("Repeat passphrase").fill("a horse in the rain");
  // The wait for the download starts before the press, or a quick one could be over before anybody
  // listens; the file chooser below is handled alike.
  const download = anna.waitForEvent("download");
  await press(anna, "Encrypt & export");
  const path = await (await download).path();
  await anna.getByText("● ACTIVE · 1 MIN AGO").waitFor();
  await anna.close();

  const fresh = await openPhone(2);
  await press(fresh, "Restore from backup");
  const choosing = fresh.waitForEvent("filechooser");
  await press(fresh, "Restore from .orvelbak file");
  await (await choosing).setFiles(path);
  // The wrong passphrase comes first: it has to end in a notice and leave the restore open for the
  // right one.
  await decrypt(fresh, "a horse in the snow");
  await fresh.getByText("Incorrect passphrase or corrupted backup").waitFor();
  await press(fresh, "OK");
  await decrypt(fresh, "a horse in the rain"); // the file needn't be looked for again
  await fresh.getByText(`Identity ${annaId} and 1 contact(s) recovered.`).waitFor();
  await press(fresh, "Enter");
  await fresh.getByText("Hello Ben").waitFor();
  expect(problems).toEqual([]);
});
