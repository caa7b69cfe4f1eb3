/*
 * Checks when isToldRootInUse turns true as one contact among twenty changes, and measures how
 * much text the database hands out meanwhile. The wrapper around sqlite.all adds up the size of
 * all rows read, across the saves and the four checks together.
 */
import { expect, onTestFinished, test } from "vitest";
import { saveContact } from "@/db/local";
import { setFault } from "@/platform/faults";
import { CAP_MAILBOX_LIST } from "@/utils/caps";
import { isToldRootInUse } from "./toldRoot";

const CONTACTS = 20;
const PICTURE = `data:image/jpeg;base64,${"A".repeat(20_000)}`;

const contact = (i: number) => ({
  orvelId: `contact ${i}`,
  publicKeyB64: "key",
  name: `${i}`,
  verified: false,
  addedAt: i,
  avatarImage: PICTURE,
  caps: [CAP_MAILBOX_LIST],
});

test("whether anybody needs the told root is found out without reading a picture", async () => {
  for (let i = 0; i < CONTACTS; i++) await saveContact(contact(i));
  let chars = 0;
  setFault("sqlite.all", async (work) => {
    const rows = await work();
    chars += JSON.stringify(rows).length;
    return rows;
  });
  onTestFinished(() => setFault("sqlite.all", null));
  expect(await isToldRootInUse()).toBe(false);
  await saveContact({ ...contact(0), caps: [], pending: true });
  expect(await isToldRootInUse()).toBe(false);
  await saveContact({ ...contact(0), caps: [] });
  expect(await isToldRootInUse()).toBe(true);
  await saveContact({ ...contact(0), relayOnion: `${"a".repeat(56)}.onion` });
  expect(await isToldRootInUse()).toBe(true);
  // Each contact carries a picture of over 20,000 characters, so reading even a single one would
  // break this limit.
  expect(chars).toBeLessThan(PICTURE.length);
});
