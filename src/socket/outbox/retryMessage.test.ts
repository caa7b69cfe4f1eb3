/*
 * Runs the resending of failed and interrupted messages against the local database, with the media
 * module mocked and a fake relay that a test may log in to. A test stores an outgoing bubble,
 * starts the resend and then reads the outbox, the stored message or the delivery status. Tests
 * that read a queued payload stay offline, so that the job is still there; those that wait for
 * "sent" log in first. Bubbles share one id unless a test gives another, so database and store are
 * emptied before each test.
 */
import { afterEach, beforeAll, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { createIdentity, type Identity } from "@/crypto/identity";
import {
  encryptAndUploadAll,
  encryptAndUploadMedia,
  refuseTooLarge,
  resolveMedia,
} from "@/crypto/media";
import { vault } from "@/crypto/vault";
import { getMessage, loadOutboxJobs, saveContact, setActiveDbSlot, withDb } from "@/db/local";
import { useContacts } from "@/store/contacts";
import { resetMessages, useMessages } from "@/store/messages";
import type { Contact } from "@/types/contact";
import type { Message } from "@/types/message";
import { addPeer, goOffline, logInToFakeRelay } from "../../../test/fakeRelay";
import { cancelOutboxScheduler } from "../outbox";
import { retryFailedMessage, sendInterrupted } from "./retryMessage";

// Uploads of several files get references by position, blob:0:k:n and then blob:1:k:n, so that a
// test can tell which file got which.
vi.mock("@/crypto/media", () => ({
  encryptAndUploadMedia: vi.fn(),
  refuseTooLarge: vi.fn(async () => {}),
  encryptAndUploadAll: vi.fn(async (items: unknown[]) =>
    items.map((_, i) => ({ uri: `blob:${i}:k:n` })),
  ),
  resolveMedia: vi.fn(),
}));

let me: Identity;
let ana: Contact;

beforeAll(async () => {
  await vault.unlock("self");
  me = createIdentity();
});
// The store is emptied along with the tables, because a retry looks there before it asks the
// database. The upload results are set anew, since one test below makes every upload fail.
beforeEach(async () => {
  await withDb((db) =>
    db.execute("DELETE FROM outbox; DELETE FROM messages; DELETE FROM contacts"),
  );
  resetMessages();
  vi.mocked(resolveMedia).mockResolvedValue("file:///note.m4a");
  vi.mocked(encryptAndUploadMedia).mockResolvedValue("blob:new:key:nonce");
  ana = await addPeer();
});
afterEach(() => {
  cancelOutboxScheduler();
  goOffline();
});

const failed = (fields: Partial<Message> = {}) =>
  useMessages.getState().append({
    id: "bubble",
    chatId: ana.orvelId,
    direction: "out",
    body: "hello",
    createdAt: Date.now(),
    deliveryStatus: "failed",
    ...fields,
  });
const retry = () => retryFailedMessage(me, ana.orvelId, "bubble");
const status = async () => (await getMessage("bubble"))?.deliveryStatus;
/**
 * Reads the first job only. With an empty outbox the text is undefined instead of a parse error,
 * so this can be polled until the job is there.
 */
const queued = async () => JSON.parse((await loadOutboxJobs())[0]?.payload ?? "{}");
const queuedText = async () => (await queued()).text;

test("a failed message goes out again under its id", async () => {
  await failed();
  const { envelopes } = logInToFakeRelay();
  expect(await retry()).toBe(true);
  await vi.waitFor(async () => expect(await status()).toBe("sent"));
  expect(envelopes().map(({ id }) => id)).toEqual(["bubble"]);
  // The status is "sent" by now, and only "failed" lets a retry through.
  expect(await retry()).toBe(false);
});

test("words that only begin like something to be seen once go out again", async () => {
  await failed({ body: "[viewonce or twice?] Which film?" });
  expect(await retry()).toBe(true);
});

test("one that a search has found goes out again, though its chat shows another stretch", async () => {
  await failed();
  // With the store empty, the retry has to load the bubble from the database.
  resetMessages();
  logInToFakeRelay();
  expect(await retry()).toBe(true);
  await vi.waitFor(async () => expect(await status()).toBe("sent"));
});

test("a voice note is uploaded anew, and its new reference is kept", async () => {
  await failed({ type: "audio", body: "[audio:12s]", mediaUri: "blob:old:key:nonce" });
  expect(await retry()).toBe(true);
  expect(await queuedText()).toBe("[audio:12s:blob:new:key:nonce]");
  expect(await getMessage("bubble")).toMatchObject({
    mediaUri: "blob:new:key:nonce",
    deliveryStatus: "pending",
  });
});

test("a photo goes out whose app ended between the upload and the sending", async () => {
  const photo = { type: "image", body: "", mediaUri: "blob:old:key:nonce" } as const;
  await failed({ ...photo, deliveryStatus: "pending" });
  // This resolves before the upload is done, hence the polling below. The bubble has a media
  // reference, so it is uploaded again although the old one could be sent as it stands.
  expect(await sendInterrupted(me, "bubble")).toBe(true);
  await vi.waitFor(async () => expect(await queuedText()).toBe("[image:blob:new:key:nonce]"));
});

// A lifetime of its own, 5_000, wins over the chat's 30 seconds. With none, the chat's timer gives
// 30_000. An end that is already set stays 1e6 away, whatever lifetimeMs says. The fields are
// functions, so that Date.now() is read once the clock stands still.
test.each([
  ["has the time with which it was written", () => ({ lifetimeMs: 5_000 }), 5_000],
  ["goes by a timer that came later", () => ({}), 30_000],
  [
    "keeps its end when a relay has had it",
    () => ({ expiresAt: Date.now() + 1e6, lifetimeMs: 1 }),
    1e6,
  ],
])("once sent again, it %s", async (_, fields, lifetimeMs) => {
  const clock = vi.spyOn(Date, "now").mockReturnValue(Date.now()); // sending may take seconds
  onTestFinished(() => clock.mockRestore());
  await useMessages.getState().setChatEphemeralTimer(ana.orvelId, 30);
  await failed({ type: "image", body: "", mediaUri: "file:///photo.jpg", ...fields() });
  logInToFakeRelay();
  await retry();
  await vi.waitFor(async () => expect(await status()).toBe("sent"));
  const leftMs = Number((await getMessage("bubble"))?.expiresAt) - Date.now();
  // A message without an end fails here too: undefined turns into NaN, which is less than nothing.
  expect(Math.abs(leftMs - lifetimeMs)).toBeLessThan(2_000);
});

test("files go out again as files, and several attachments together", async () => {
  await failed({ type: "file", body: "a.pdf", mediaUri: "file:///a.pdf" });
  await retry();
  expect(await queuedText()).toBe("[file:a.pdf:blob:new:key:nonce]");

  // The second half uses the same bubble id, and queuedText sees only the first job.
  await withDb((db) => db.execute("DELETE FROM outbox; DELETE FROM messages"));
  resetMessages();
  const picked = [
    { type: "file", uri: "file:///b.pdf", fileName: "b.pdf", mimeType: "application/pdf" },
    { type: "image", uri: "blob:old:key:nonce", fileName: "c.png", mimeType: "image/png" },
  ] as const;
  await failed({ type: "file", body: "b.pdf, c.png", attachments: [...picked] });
  await retry();
  expect(await queuedText()).toBe("[multi:2][file:b.pdf:blob:0:k:n][image:blob:1:k:n]");
  expect((await getMessage("bubble"))?.attachments).toMatchObject([
    { uri: "blob:0:k:n", fileName: "b.pdf" },
    { uri: "blob:1:k:n", type: "image" },
  ]);
});

test("nothing is uploaded when one of several files is too large", async () => {
  const attachments = ["a", "b"].map((name) => ({ type: "file" as const, uri: `file:///${name}` }));
  await failed({ type: "file", body: "a, b", attachments });
  vi.mocked(refuseTooLarge).mockRejectedValueOnce(new Error("b is too large"));
  // Drops the calls of earlier tests, which the check below might count.
  vi.mocked(encryptAndUploadAll).mockClear();
  await expect(retry()).rejects.toThrow("b is too large");
  expect(encryptAndUploadAll).not.toHaveBeenCalled();
  expect(await status()).toBe("failed");
});

test("a failed upload leaves the message failed", async () => {
  await failed({ type: "image", body: "", mediaUri: "file:///photo.jpg" });
  vi.mocked(encryptAndUploadMedia).mockRejectedValue(new Error("file_too_large"));
  await expect(retry()).rejects.toThrow("file_too_large");
  expect(await status()).toBe("failed");
  // The job is stored only after the upload, so a failure before that leaves none behind.
  expect(await loadOutboxJobs()).toEqual([]);
});

test("some messages are never resent", async () => {
  await failed({ body: "[viewonce:blob:old:key:nonce]" });
  expect(await retry()).toBe(false);
  // An empty list, unlike a missing one, says that the files are gone: uploadAgain gives null, and
  // the retry ends as false.
  await failed({ body: "[photo not in the backup]", attachments: [] });
  expect(await retry()).toBe(false);
  await failed({ id: "sent", deliveryStatus: "sent" });
  expect(await retryFailedMessage(me, ana.orvelId, "sent")).toBe(false);
  await failed();
  await useContacts.getState().setZeroTrust(ana.orvelId, true);
  useContacts.getState().noteDirectoryKey(ana.orvelId, "another key");
  // This is thrown before sendBubble is reached, so nothing is uploaded or queued.
  await expect(retry()).rejects.toThrow("zero_trust_blocked");
  expect(await loadOutboxJobs()).toEqual([]);
});

test("an upload that outlasts its profile leaves nothing in the next one", async () => {
  const file = "file:///note.m4a";
  await failed({ type: "audio", body: "[audio:12s]", mediaUri: file });
  vi.mocked(encryptAndUploadMedia).mockImplementationOnce(async () => {
    setActiveDbSlot("next");
    // Otherwise the missing contact alone could keep the job out of the next profile.
    await saveContact(ana); // known there too
    return "blob:new:key:nonce";
  });
  // The check after the upload throws, and the one in sendBubble's catch throws again before the
  // bubble is marked. So it stays "pending" with its old file, and nothing is written to the
  // profile that is open now.
  await expect(retry()).rejects.toThrow("has changed");
  expect(await loadOutboxJobs()).toEqual([]);
  setActiveDbSlot("self");
  expect(await getMessage("bubble")).toMatchObject({ mediaUri: file, deliveryStatus: "pending" });
});
