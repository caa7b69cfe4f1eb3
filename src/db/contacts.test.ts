/*
 * Saves contacts, reads them back and compares, to pin down how `toRow` and `toContact` mirror
 * each other and what odd column values turn into. The rows outlive the test that wrote them,
 * which is why the listing test empties the table first.
 */
import { expect, test } from "vitest";
import type { Contact } from "@/types/contact";
import {
  deleteContactMessages,
  effectiveContactName,
  getContact,
  loadContacts,
  pinContact,
  saveContact,
  withDb,
} from "./local";

const contact = (orvelId: string, fields: Partial<Contact> = {}): Contact => ({
  orvelId,
  publicKeyB64: "key",
  name: "Ada",
  verified: false,
  addedAt: 1,
  ...fields,
});

test("a contact reads as it was saved", async () => {
  const full: Contact = {
    ...contact("full", { name: "Mum", profileName: "Ada L.", nickname: "Mum", verified: true }),
    signingPublicKeyB64: "sign",
    color: "#fff",
    avatarImage: "blob:x:k:n",
    muted: true,
    mutedUntil: 1_999_999_999_999,
    zeroTrust: true,
    status: "here",
    blocked: true,
    archived: true,
    profile: "work",
    pinned: true,
    lastSeenAt: 5,
    online: true,
    hidden: true,
    pending: true,
    relayOnion: "relay.onion",
    caps: ["a", "b"],
  };
  await saveContact(full);
  expect(await getContact("full")).toEqual(full);
});

test("odd values read as what they mean", async () => {
  // Blanks are trimmed to null and an empty list is stored as NULL. Without a profile name, `name`
  // is stored in its place, hence "Ada".
  await saveContact(contact("odd", { nickname: "  ", caps: [], profileName: null }));
  expect(await getContact("odd")).toMatchObject({ nickname: null, caps: null, profileName: "Ada" });
  // Written past `toRow`, which can't produce such values. Only 1 reads as true, so a 2 is not
  // verified, and any profile but "work" is personal.
  await withDb((db) =>
    db.run(`UPDATE contacts SET caps = '["a", 1, "b"]', profile = '?', color = '', verified = 2`),
  );
  const read = await getContact("odd");
  expect(read).toMatchObject({ caps: ["a", "b"], profile: "personal", verified: false });
  // A missing signing key is stored as an empty text, and has to come back as undefined.
  expect(read).toMatchObject({ color: undefined, signingPublicKeyB64: undefined });
});

test.each([
  [" Mum ", "Ada", "Mum"],
  [" ", " Ada ", "Ada"],
  [null, "  ", "ID"],
])("with the nickname %j and the name %j it is called %s", (nickname, profileName, name) => {
  expect(effectiveContactName("ID", profileName, nickname)).toBe(name);
});

test("lists the latest first, by profile if asked", async () => {
  await withDb((db) => db.execute("DELETE FROM contacts"));
  await saveContact(contact("a", { addedAt: 1 }));
  await saveContact(contact("b", { addedAt: 3, profile: "work" }));
  await saveContact(contact("c", { addedAt: 2 }));
  await pinContact("c", true);
  // Matches no row: it neither throws nor adds a contact, as the list below shows.
  await pinContact("nobody", true);
  const ids = async (profile?: "work") => (await loadContacts(profile)).map((one) => one.orvelId);
  // Sorted by `addedAt` 3, 2, 1: the pinned "c" doesn't move up.
  expect(await ids()).toEqual(["b", "c", "a"]);
  expect(await ids("work")).toEqual(["b"]);
  expect((await getContact("c"))?.pinned).toBe(true);
  await deleteContactMessages("nobody");
});
