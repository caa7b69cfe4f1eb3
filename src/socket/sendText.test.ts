/*
 * Sends texts, texts to many and view-once videos through a fake relay, and checks which failures
 * the sender is told of. The three writers turn each way of sending into one boolean, so that the
 * same cases can run over all of them. By default the relay refuses with "busy"; one test replaces
 * it to hold back a single answer. Identity and peer are made anew for each test, and the
 * scheduler, connection, messages and mocked count are reset after it.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createIdentity, type Identity } from "@/crypto/identity";
import { vault } from "@/crypto/vault";
import { withDb } from "@/db/local";
import { countOutboxJobsForBubble } from "@/db/outbox";
import { files } from "@/platform/files";
import { resetMessages, useMessages } from "@/store/messages";
import type { Contact } from "@/types/contact";
import { addPeer, goOffline, logInToFakeRelay } from "../../test/fakeRelay";
import { sendDeleteForEveryone } from "./controlMessages";
import { cancelOutboxScheduler } from "./outbox";
import { sendText } from "./sendText";
import { sendToMany } from "./sendToMany";
import { sendViewOnce } from "./sendViewOnce";

// With `spy` the real functions go on working, so the outbox behaves as usual until a test
// overrides one of them.
vi.mock("@/db/outbox", { spy: true });

let identity: Identity;
let contact: Contact;

beforeEach(async () => {
  await vault.unlock("self");
  identity = createIdentity();
  contact = await addPeer();
  logInToFakeRelay(() => ({ ok: false, error: "busy" }));
});
afterEach(() => {
  cancelOutboxScheduler();
  goOffline();
  resetMessages();
  // Otherwise the rejecting count of the last test would reach into the case after it.
  vi.mocked(countOutboxJobsForBubble).mockReset();
});

const isDone = (sending: Promise<void>): Promise<boolean> =>
  sending.then(
    () => true,
    () => false,
  );
const write = () => isDone(sendText({ identity, contact, text: "hello" }));
async function writeOnce(): Promise<boolean> {
  const uri = `${files.cacheDirectory}once.mp4`;
  await files.writeBytes(uri, new Uint8Array(10));
  return isDone(sendViewOnce({ identity, contact, kind: "video", uri }));
}
/**
 * The outcomes come through `onSettled`, not as a rejection. Joined, exactly one success gives
 * "true"; none gives "" and two give "true,true", which both count as false.
 */
async function writeToMany(): Promise<boolean> {
  const outcomes: boolean[] = [];
  const onSettled = (isSent: boolean) => outcomes.push(isSent);
  await sendToMany({ identity, members: [contact.orvelId], text: "hello", onSettled });
  return outcomes.join() === "true";
}

test("who was removed and asks to write again gets nothing that goes to many", async () => {
  const { orvelId } = await addPeer({ pending: true });
  const onSettled = vi.fn();
  await sendToMany({ identity, members: [orvelId], text: "at my place", onSettled });
  expect(onSettled.mock.calls).toEqual([[false]]);
});

test.each<[string, (chatId: string, id: string) => Promise<void>]>([
  ["here", (...text) => useMessages.getState().softDelete(...text)],
  ["for everyone", sendDeleteForEveryone],
  ["with its chat", (chatId) => useMessages.getState().clearChat(chatId)],
])("a text that is deleted %s while it is being sent has not failed", async (_, remove) => {
  const { socket, envelopes } = logInToFakeRelay();
  let refuse = () => {};
  const { timeout } = socket;
  // Holds back only the answer to an "envelope"; all other events still go through the original
  // `timeout`.
  socket.timeout = (limitMs) => ({
    emit(event, payload, onAnswer) {
      if (event !== "envelope") return timeout(limitMs).emit(event, payload, onAnswer);
      socket.emit(event, payload);
      refuse = () => onAnswer(null, { ok: false, error: "busy" });
    },
  });
  const sending = write();
  // The deletion must fall between the envelope's leaving and the relay's answer, so the test
  // waits until it has left.
  await vi.waitFor(() => expect(envelopes()).toHaveLength(1));
  await remove(contact.orvelId, envelopes()[0]?.id ?? "");
  refuse();
  expect(await sending).toBe(true);
});

test.each([
  ["a text", write],
  ["a text to many", writeToMany],
  ["a video to be opened once", writeOnce],
])("%s that waits isn't told as failed when the outbox can't be read", async (_, send) => {
  vi.mocked(countOutboxJobsForBubble).mockRejectedValue(new Error("busy"));
  expect(await send()).toBe(true);

  const run = (sql: string) => withDb((db) => db.execute(sql));
  // Now the message can't be stored either, so nothing is left that could go out later, and false
  // is right.
  await run("ALTER TABLE messages RENAME TO broken");
  const isSent = await send();
  // Renamed back before the expectation, so that a failure there doesn't break the table for the
  // next case.
  await run("ALTER TABLE broken RENAME TO messages");
  expect(isSent).toBe(false);
});
