/*
 * Checks what `sendViewOnce` leaves behind, as bubbles in the store and as jobs in the outbox,
 * when it refuses an item and when it only pretends to send. `send` writes a file of the wanted
 * size and passes it on as a video. Messages and jobs are deleted before each test, so an empty
 * list means that this test added nothing.
 */
import { afterEach, beforeAll, beforeEach, expect, test } from "vitest";
import { createIdentity, type Identity } from "@/crypto/identity";
import { vault } from "@/crypto/vault";
import { loadOutboxJobs, withDb } from "@/db/local";
import { files } from "@/platform/files";
import { useContacts } from "@/store/contacts";
import { resetMessages, useMessages } from "@/store/messages";
import { usePreferences } from "@/store/preferences";
import type { Contact } from "@/types/contact";
import { addPeer } from "../../test/fakeRelay";
import { sendViewOnce, VIEW_ONCE_MAX_BYTES } from "./sendViewOnce";

let me: Identity;
let ana: Contact;
const uri = `${files.cacheDirectory}once.mp4`;

beforeAll(async () => {
  await vault.unlock("self");
  me = createIdentity();
});
beforeEach(async () => {
  await withDb((db) => db.execute("DELETE FROM outbox; DELETE FROM messages"));
  resetMessages();
  ana = await addPeer();
});
// Done here as well, so that a test that fails halfway doesn't leave the next one in duress mode.
afterEach(() => usePreferences.setState({ duressActive: false }));

async function send(size: number): Promise<void> {
  await files.writeBytes(uri, new Uint8Array(size));
  await sendViewOnce({ identity: me, contact: ana, kind: "video", uri });
}
const bubbles = () => useMessages.getState().byChat[ana.orvelId] ?? [];

test("what wouldn't fit is refused before there is a bubble", async () => {
  // One byte over: 2,300,001 is refused, while a file of exactly 2,300,000 bytes would pass the
  // check.
  await expect(send(VIEW_ONCE_MAX_BYTES + 1)).rejects.toThrow("file_too_large");
  expect(bubbles()).toEqual([]);
  expect(await loadOutboxJobs()).toEqual([]);
});

test("so is everything for a contact whose key has changed, under zero trust", async () => {
  await useContacts.getState().setZeroTrust(ana.orvelId, true);
  // The refusal is tested with both set: zero trust for this contact, and a changed key.
  useContacts.setState({ changedKeys: { [ana.orvelId]: "other" } });
  await expect(send(10)).rejects.toThrow("zero_trust_blocked");
  expect(bubbles()).toEqual([]);
  useContacts.setState({ changedKeys: {} });
});

test("behind the duress PIN it shows, and stays here", async () => {
  usePreferences.setState({ duressActive: true });
  await send(10);
  expect(bubbles()).toMatchObject([{ body: "[viewonce:video]" }]);
  usePreferences.setState({ duressActive: false });
  // In duress mode the function returns right after the bubble is shown, before anything is
  // encrypted or queued.
  expect(await loadOutboxJobs()).toEqual([]);
});
