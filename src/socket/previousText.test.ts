/*
 * Follows the `after` field, by which an outgoing message names the one before it. The tests send
 * to `ana` or to a group, leave the jobs in the outbox and read back each stored payload through
 * `named()`. Later tests put rows straight into the messages table, to choose the state of the
 * candidate, or end all jobs and let `repeatMessages` make new ones. Identity and group ID stay
 * the same throughout, while the contacts, the outbox and the messages are new for each test.
 */
import { beforeAll, beforeEach, expect, test, vi } from "vitest";
import { createIdentity, type Identity } from "@/crypto/identity";
import { encryptAndUploadMedia } from "@/crypto/media";
import { vault } from "@/crypto/vault";
import {
  deleteContactMessages,
  endOutboxJob,
  loadJobPayload,
  loadOutboxJobs,
  saveGroup,
  saveMessage,
  withDb,
} from "@/db/local";
import { learnRelayTime } from "@/net/relayClock";
import { files } from "@/platform/files";
import { resetMessages, useMessages } from "@/store/messages";
import type { Contact } from "@/types/contact";
import type { Message } from "@/types/message";
import { DAY_MS } from "@/utils/durations";
import { fromB64 } from "@/utils/encoding";
import { parseRecord } from "@/utils/json";
import { addPeer } from "../../test/fakeRelay";
import { sendGroupMessage } from "./groups/send";
import { retryFailedMessage } from "./outbox";
import { repeatMessages } from "./outbox/repeatMessages";
import { withCurrentProfile } from "./profile/ownProfile";
import { sendMessage } from "./send";
import { sendMedia } from "./sendMedia";
import { sendViewOnce } from "./sendViewOnce";

/** Each text names the one before it, so that its reader notices when a relay has lost that. */

vi.mock("@/crypto/media", async (original) => ({
  ...(await original<object>()),
  encryptAndUploadMedia: vi.fn(),
  // The path is handed back as it is, so the photo needn't exist as a file. The upload above is a
  // bare mock, which each test that needs it must give a result.
  resolveMedia: async (uri: string) => uri,
}));

const GROUP_ID = "group_tea";
let me: Identity;
let ana: Contact;

beforeAll(async () => {
  await vault.unlock("self");
  me = createIdentity();
});
beforeEach(async () => {
  await withDb((db) => db.execute("DELETE FROM outbox; DELETE FROM messages"));
  // The store keeps its own copy in memory, and tests look up message IDs there, so emptying the
  // table isn't enough.
  resetMessages();
  ana = await addPeer();
  const members = [me.orvelId, ana.orvelId, (await addPeer()).orvelId];
  await saveGroup({ id: GROUP_ID, name: "Tea", members, createdAt: 1, adminId: me.orvelId });
});

/**
 * The text doubles as the message's ID, so the expectations read as "two" names "one". `fields` is
 * spread last and can override anything, such as the type.
 */
const say = (messageId: string, fields = {}) =>
  sendMessage({
    ...{ identity: me, recipientOrvelId: ana.orvelId, plaintext: messageId, messageId },
    ...{ recipientPublicKey: fromB64(ana.publicKeyB64), ...fields },
  });
const sayToGroup = (bubbleId: string, fields = {}) =>
  sendGroupMessage({ identity: me, groupId: GROUP_ID, plaintext: bubbleId, bubbleId, ...fields });

/** What waits for the peer: each message with the one that it names. */
async function named(): Promise<Record<string, unknown>> {
  // A group text has a job for each recipient, all with the same bubble ID. Without this filter
  // they would overwrite each other in the result.
  const jobs = (await loadOutboxJobs()).filter((job) => job.recipientOrvelId === ana.orvelId);
  const entries = jobs.map(async (job) => {
    const { after } = parseRecord((await loadJobPayload(job)) ?? "") ?? {};
    return [job.bubbleId, after] as const;
  });
  return Object.fromEntries(await Promise.all(entries));
}

test.each([
  ["a friend", say, () => ana.orvelId],
  ["a group", sayToGroup, () => GROUP_ID],
])("a text to %s names the last one that has its place in the outbox", async (_, write, chatOf) => {
  const chatId = chatOf();
  // The test ends the upload by hand, so it decides which texts are written while the photo is
  // still on its way.
  let finishUpload = (_uri: string) => {};
  const uploading = new Promise<string>((resolve) => {
    finishUpload = resolve;
  });
  vi.mocked(encryptAndUploadMedia).mockReturnValueOnce(uploading);
  await write("one");
  const draft = { type: "image", body: "", mediaUri: "file:///photo.jpg" };
  const sending = sendMedia({ identity: me, chatId, draft });
  // The photo must have been started before "two" is written; otherwise the test wouldn't show
  // that starting first gives it no earlier place.
  await vi.waitFor(() => expect(encryptAndUploadMedia).toHaveBeenCalled());
  // Written at the same moment, they must still form a chain and not both name "one".
  await Promise.all([write("two"), write("three")]);
  finishUpload("blob:photo:key:nonce");
  await sending;
  await write("four");
  // `sendMedia` chooses the ID itself, so it is looked up. The photo names "three", the last text
  // before its upload ended, and "four" names the photo.
  const photo = useMessages.getState().byChat[chatId]?.find(({ type }) => type === "image")?.id;
  expect(await named()).toEqual({
    one: undefined,
    two: "one",
    three: "two",
    [String(photo)]: "three",
    four: photo,
  });
  // Otherwise the calls of this row would satisfy the wait for the upload in the next row at once.
  vi.mocked(encryptAndUploadMedia).mockClear();
});

test("a member isn't told of texts from before they came", async () => {
  await sayToGroup("one");
  const carla = await addPeer();
  const members = [me.orvelId, ana.orvelId, carla.orvelId];
  // Saved under the same ID, this replaces the member list: carla comes in after "one" and the
  // former third member goes.
  await saveGroup({ id: GROUP_ID, name: "Tea", members, createdAt: 1, adminId: me.orvelId });
  await sayToGroup("two");
  await sayToGroup("three");
  const leaving = async ({ orvelId }: Contact) => {
    const jobs = (await loadOutboxJobs()).filter((job) => job.recipientOrvelId === orvelId);
    // The payload is read as `withCurrentProfile` gives it for this peer, not as it is stored.
    const payloads = jobs.map(async (job) =>
      withCurrentProfile((await loadJobPayload(job)) ?? "", orvelId),
    );
    return (await Promise.all(payloads)).map((payload) => parseRecord(payload)?.after);
  };
  expect(await leaving(ana)).toEqual([undefined, "one", "two"]);
  // "two" names "one" for ana, but nothing for carla, who never got "one". From "three" on both
  // are told the same.
  expect(await leaving(carla)).toEqual([undefined, "two"]);
});

test("so does whatever else shows in the chat, and nothing that doesn't", async () => {
  await say("place", { type: "location" });
  const uri = `${files.cacheDirectory}once.mp4`;
  await files.writeBytes(uri, new Uint8Array(9));
  const sending = sendViewOnce({ identity: me, contact: ana, kind: "video", uri });
  // The receipt is written while the video is being sent. It has no bubble, so it names nothing,
  // and "last" names the video instead of it.
  await say("receipt", { type: "read_receipt", skipLocalAppend: true });
  await sending;
  await say("last");
  const once = useMessages.getState().byChat[ana.orvelId]?.find((one) => one.type === "view_once");
  expect(await named()).toEqual({
    place: undefined,
    receipt: undefined,
    [String(once?.id)]: "place",
    last: once?.id,
  });
});

test("what had failed names the last one when it is sent again, and is named by the next", async () => {
  await say("one");
  const { append } = useMessages.getState();
  const failed: Message = {
    ...{ id: "failed", chatId: ana.orvelId, direction: "out", body: "failed" },
    ...{ createdAt: Date.now(), type: "direct_msg", deliveryStatus: "failed" },
  };
  // It goes into the store as already failed, without a job, so "two" passes over it and names
  // "one".
  await append(failed);
  await say("two");
  await retryFailedMessage(me, ana.orvelId, "failed");
  await say("three");
  // The retry gives it a new place at the end: it names "two", although it was written earlier.
  expect(await named()).toEqual({ one: undefined, two: "one", failed: "two", three: "failed" });
});

// The fields change the newer of two stored messages. If that one can't be named, the choice falls
// back to the older one, not to nothing. The lifetimes show that one day is too short and two days
// are enough.
test.each<[string, Partial<Message>, boolean]>([
  ["has left", {}, true],
  ["was read", { deliveryStatus: "read" }, true],
  ["is there for two days", { lifetimeMs: 2 * DAY_MS }, true],
  ["is there for a day", { lifetimeMs: DAY_MS }, false],
  ["ends today", { expiresAt: Date.now() + 60_000 }, false],
  ["has failed", { deliveryStatus: "failed" }, false],
  ["is still being uploaded", { deliveryStatus: "pending" }, false],
  ["was deleted", { deleted: true }, false],
  ["is a call", { type: "text", body: "[call:missed:audio:0s]" }, false],
])("one that %s is named: %#", async (_, fields, isNamed) => {
  const before: Message = {
    ...{ id: "before", chatId: ana.orvelId, direction: "out", body: "", type: "direct_msg" },
    ...{ createdAt: Date.now() - 1000, deliveryStatus: "sent" },
  };
  await saveMessage(before);
  await saveMessage({ ...before, id: "last", createdAt: Date.now(), ...fields });
  await say("new");
  expect(await named()).toEqual({ new: isNamed ? "last" : "before" });
  // This takes the waiting job along with the messages: "new" is missing from the next result, and
  // there is nothing left to name.
  await deleteContactMessages(ana.orvelId);
  await say("after the chat was deleted");
  expect(await named()).toEqual({ "after the chat was deleted": undefined });
});

test("one that is too old to be sent once more isn't named either", async () => {
  const createdAt = Date.now() - 61 * DAY_MS;
  const chatId = ana.orvelId;
  await saveMessage({
    id: "old",
    chatId,
    direction: "out",
    body: "",
    type: "direct_msg",
    createdAt,
  });
  await say("new");
  expect(await named()).toEqual({ new: undefined });
});

test("what is sent once more tells when it was written, also after the clock was put back", async () => {
  for (const text of ["one", "two"]) await say(text);
  const [one, two] = useMessages.getState().byChat[ana.orvelId] ?? [];
  // With the first jobs ended, whatever the outbox holds later was put there by `repeatMessages`.
  for (const job of await loadOutboxJobs()) await endOutboxJob(job, job.msgId, "sent");
  const hoursMs = DAY_MS / 4;
  // A quarter of a day is six hours: the relay is that far ahead, as if the phone's clock had been
  // put back after writing. The times in `formerPlace` must still equal `createdAt` as stored.
  learnRelayTime(JSON.stringify({ error: "stale_signature", now: Date.now() + hoursMs }));
  await repeatMessages(ana, me, 0);
  learnRelayTime(JSON.stringify({ error: "stale_signature", now: Date.now() }));
  const job = (await loadOutboxJobs()).find(({ bubbleId }) => bubbleId === "two");
  const { formerPlace } = parseRecord((job && (await loadJobPayload(job))) ?? "") ?? {};
  expect(formerPlace).toEqual({
    writtenAt: two?.createdAt,
    after: "one",
    afterWrittenAt: one?.createdAt,
  });
});

test("what is sent once more names the last one before it that will come", async () => {
  for (const id of ["one", "two", "three"]) await say(id);
  for (const job of await loadOutboxJobs()) await endOutboxJob(job, job.msgId, "sent");
  // "two" failed and won't be repeated, so "three" has to reach back to "one". The call saved
  // below is the newest entry, but isn't something to send.
  await withDb((db) =>
    db.run("UPDATE messages SET delivery_status = 'failed' WHERE id = ?", ["two"]),
  );
  const call = { type: "text", body: "[call:missed:audio:0s]", createdAt: Date.now() };
  await saveMessage({ id: "call", chatId: ana.orvelId, direction: "out", ...call });
  await repeatMessages(ana, me, 0);
  const repeated = await named();
  expect(repeated).toMatchObject({ one: undefined, three: "one" });
  expect(repeated).not.toHaveProperty("call");
});
