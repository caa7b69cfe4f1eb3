/*
 * Texts travel here from writer to storage over a fake relay: `write` packs a body together with
 * the current `group`, the envelope waits with `own`, and `receive` or `receiveAtOnce` reads it,
 * after which the outcome, the database or the notifications are checked. Other tests let `own`
 * write, and look at what its outbox holds or hands over. `group` is the list as its writers know
 * it, so `change` has to come before the text that is to carry the newer list. The stores are
 * those of whoever `use` named last, which is why `use(own)` stands before they are read or set
 * for that phone.
 */
import { beforeEach, expect, it } from "vitest";
import { needRoomFor } from "@/crypto/envelope";
import { loadMirroredOpk, mirrorPreKeys } from "@/crypto/prekeyMirror";
import * as db from "@/db/local";
import { showIncomingNotifications } from "@/runtime/services";
import { sendPoll } from "@/screens/groups/polls/sendPoll";
import { useContacts } from "@/store/contacts";
import { useGroups } from "@/store/groups";
import { countChange } from "@/store/groups/roster";
import { signMetadata } from "@/store/groups/signing";
import { useIdentity } from "@/store/identity";
import { useMessages } from "@/store/messages";
import type { Group } from "@/types/group";
import {
  introduce,
  newPerson,
  type Person,
  receive,
  receiveAtOnce,
  send,
  sendPayload,
  startFakeRelay,
  use,
} from "../../../test/people";
import { flushOutbox, retryFailedMessage, sendInterrupted } from "../outbox";
import { setLoggedIn } from "../relaySocket";
import { type GroupContent, groupMessageId, groupPayload } from "./payload";
import { noteAnswer, repeatToMember, sendGroupMessage, sendPostToGroup } from "./send";

let own: Person;
let owner: Person;
let member: Person;
let group: Group;

beforeEach(async () => {
  startFakeRelay();
  own = await newPerson();
  owner = await newPerson();
  member = await newPerson();
  for (const other of [owner, member]) await meet(other);
  const members = [own, owner, member].map(({ identity }) => identity.orvelId);
  group = signed({ id: "group_tea", name: "Tea", members, createdAt: 1 });
  // This first text brings the group to `own`, so each test begins with one stored message. The
  // expected lists and counts include "welcome" for that reason.
  await write(owner, "welcome");
  await receive(own);
});

/**
 * Both sides have written once when this ends, so later group texts don't have to begin a session.
 * Tests about strangers or prekeys call `introduce` alone, and leave that first message to the
 * text under test.
 */
async function meet(other: Person): Promise<void> {
  await introduce(own, other);
  await introduce(other, own);
  await send(other, own, "hello");
  await receive(own);
  await send(own, other, "yes?");
  await receive(other);
}

/**
 * The owner signs the fields as they are at this moment. Whatever is changed afterwards no longer
 * matches the signature, so this has to be the last step.
 */
const signed = (next: Group): Group => ({ ...next, ...signMetadata(owner.identity, next) });

/**
 * The body doubles as the envelope's id, so two texts with the same body need an `id` of their
 * own. `content` goes in after the body and adds the fields of a poll or a picture.
 */
async function write(from: Person, body: string, content: Partial<GroupContent> = {}, id = body) {
  await use(from);
  const payload = await groupPayload(from.identity, group, { body, ...content }, false);
  await sendPayload(from, own, JSON.parse(payload), id);
}

/**
 * The body is the same each time, so the caller has to give an id that hasn't been used yet.
 */
const tellList = (id: string) => write(owner, "[group:meta]", {}, id);

/**
 * A list without a version counts as 1, so the first change makes it 2 and the next one 3. The
 * counts come from comparing the old list with the new one, which is why `group` is replaced only
 * at the end. Nobody is told: the new list reaches `own` with the next `write`.
 */
function change(fields: Partial<Group>): void {
  const next = { ...group, ...fields, rosterVersion: (group.rosterVersion ?? 1) + 1 };
  group = signed({ ...next, counts: countChange(group, next) });
}

/**
 * Stored bodies read "name: text", and the part after the first ": " is kept. A body without a
 * name, such as that of a deleted text, gives an empty string.
 */
async function texts(): Promise<string[]> {
  await use(own);
  return (await db.loadMessagesByChat(group.id)).map(({ body }) => body.split(": ")[1] ?? "");
}

const numbered = (name: string, length: number) => Array.from({ length }, (_, i) => `${name}-${i}`);

it.each([
  ["one by one", receive],
  ["at once", receiveAtOnce],
])("texts read %s stand in their order, and what lies between them holds", async (_, read) => {
  // Two runs of texts by different senders come first. The deletion, the poll and the vote after
  // them are no plain texts, so they interrupt the run, and the "c" texts must still end up behind
  // them.
  for (const text of numbered("a", 10)) await write(member, text);
  for (const text of numbered("b", 10)) await write(owner, text);
  const { orvelId } = member.identity;
  const deletion = { type: "msg_delete", text: "a-3", groupId: group.id };
  await sendPayload(member, own, deletion, "deletion");
  await write(member, "poll", { pollId: "poll-id", msgType: "poll" });
  await write(member, `[vote:poll-id:1:${orvelId}:n]`);
  for (const text of numbered("c", 5)) await write(member, text);
  // Copies of "a-0" to "a-4", to be delivered a second time after everything was read. "a-3" is
  // among them: its repetition must not bring back the deleted text, nor may the others appear
  // twice.
  const repeated = own.waiting.slice(0, 5);
  change({ name: "Coffee" });
  await write(owner, "d");
  // The list that "e" brings no longer has the member in it, so "too late" must not be shown. It
  // is "persisted" all the same: that outcome says that the relay needn't send it again, not that
  // it is in the chat.
  change({ members: group.members.filter((id) => id !== orvelId) });
  await write(owner, "e");
  await write(member, "too late");

  expect(new Set(await read(own))).toEqual(new Set(["persisted"]));
  await read(own, repeated);
  expect(await texts()).toEqual([
    "welcome",
    ...numbered("a", 10).map((text) => (text === "a-3" ? "" : text)),
    ...numbered("b", 10),
    "poll",
    ...numbered("c", 5),
    "d",
    "e",
  ]);
  // The vote named option 1, counted from 0, so the second place holds the single vote.
  expect((await db.loadPoll("poll-id"))?.votes).toEqual([0, 1]);
  expect(await db.getGroup(group.id)).toMatchObject({ name: "Coffee", members: group.members });
});

it.each([
  ["a poll", true],
  ["a text", false],
])("no member takes the id of a poll with %s that comes before it", async (_, isPoll) => {
  await use(owner);
  const { identity } = owner;
  useIdentity.setState({ identity });
  // `sendPoll` is given the id alone, so the group has to be in the owner's own database, where
  // `write` never puts it.
  await db.saveGroup(group);
  await sendPoll(group.id, { question: "Lunch?", options: ["Soup", "Salad"] });
  await flushOutbox(identity);
  // Taken out of the relay's queue, so that the member's messages arrive before the real poll.
  const delayed = own.waiting.splice(0);
  const [{ id: pollId = "" } = {}] = await db.loadMessagesByChat(group.id);
  await write(member, "first");
  // The id is claimed either in the `pollId` field or as the id of the envelope. Both must leave
  // it free for the owner's poll, which arrives last.
  await write(member, "mine", isPoll ? { pollId } : {}, isPoll ? "mine" : pollId);
  await receiveAtOnce(own);
  await receive(own, delayed);
  // "welcome", "first", "mine" and the poll: the late poll is neither dropped as a duplicate nor
  // put over the member's message.
  expect(await texts()).toHaveLength(4);
  expect((await db.getMessage(pollId))?.senderId).toBe(identity.orvelId);
});

it("nobody passes for another one, in the list and in notifications", async () => {
  await use(own);
  await useContacts.getState().setNickname(member.identity.orvelId, "Ben (careful!)");
  const names: string[] = [];
  showIncomingNotifications.register(async (_, senderName) => void names.push(senderName));
  await use(member);
  // The name that the member gives itself. `own` has a nickname for this contact, and that one
  // wins.
  useIdentity.setState({ displayName: "Anna" });
  await write(member, "me again");
  await receive(own);
  expect(names).toEqual(["Ben (careful!)"]);
  const [, { body } = {}] = await db.loadMessagesByChat(group.id);
  expect(body).toBe("Ben (careful!): me again");
  // It differs from the member's nickname in its capitals alone, which is enough for the two to
  // count as namesakes. From then on the member's name is followed by the id.
  await useContacts.getState().setNickname(owner.identity.orvelId, "BEN (careful!)");
  await write(member, "which one?");
  await receive(own);
  expect(names[1]).toBe(`Ben (careful!) (${member.identity.orvelId})`);
});

it("of posts that are to notify nobody none does, with a picture or a poll or without", async () => {
  const notified: string[] = [];
  showIncomingNotifications.register(async (_, __, news) => {
    notified.push(...news.map(({ message }) => message.id));
  });
  const picture = "[image:data:image/jpeg;base64,AQID]";
  // With "s" among the flags a post is silent, with "g" alone it isn't. A text bears the flags at
  // its start, a picture has its data before them, and a poll says it in the `silent` field, so
  // each takes another way to the same decision.
  for (const flags of ["gs", "g"]) {
    await write(owner, `[post:${flags}]news`, {}, `text-${flags}`);
    await write(owner, `${picture}[post:${flags}]news`, { msgType: "image" }, `picture-${flags}`);
    const poll = { msgType: "poll", silent: flags === "gs" };
    await write(owner, "[poll:Lunch?|yes|no]", poll, `poll-${flags}`);
  }
  await receive(own);
  expect(notified).toEqual(["text-g", "picture-g", "poll-g"]);
});

it("texts of one member that have waited together are stored at once", async () => {
  const sent = numbered("a", 60);
  for (const text of sent) await write(member, text);
  let changes = 0;
  const stop = useMessages.subscribe(() => void changes++);
  await receiveAtOnce(own);
  stop();
  // Stored one by one, 60 texts would change the store at least 60 times. The subscription ends
  // before the checks, since `texts` switches to `own` once more and mustn't add to the number.
  expect(changes).toBeLessThan(10);
  expect(await texts()).toEqual(["welcome", ...sent]);
  expect(await db.countSinceUnread(group.id)).toBe(61);
});

// A small group's texts bring the list of members along, so the newcomer is known at once. With 70
// others the texts bring only a newer version: they wait as "retry" until "list 2" is there.
it.each([0, 70])(
  "whoever has just joined is read, though the list comes later (%i others)",
  async (size) => {
    const newcomer = await newPerson();
    await meet(newcomer);
    const { orvelId } = newcomer.identity;
    // Starting at 10 keeps the ids equally long: 70 others end in 10 to 79.
    const others = Array.from({ length: size }, (_, i) => `AAA-AAAA-AA${i + 10}`);
    change({ members: [...group.members, ...others] });
    await tellList("list 1");
    await receive(own);

    change({ members: [...group.members, orvelId] });
    for (const text of ["hello all", "me again"]) await write(newcomer, text);
    await tellList("list 2");
    const outcome = size > 0 ? "retry" : "persisted"; // texts to a small group bring the owner's list
    expect(await receive(own)).toEqual([outcome, outcome, "persisted"]);
    // The waiting texts are read again without `receive` waiting for it, so their arrival is
    // polled for.
    await expect.poll(() => db.loadMessagesByChat(group.id)).toHaveLength(3);
    expect(await texts()).toEqual(["welcome", "hello all", "me again"]);

    // Written under the list before the removal, but delivered after it, since the queue is
    // reversed. The list it goes by is older than the one on the phone, so it isn't waited for and
    // never shown.
    await write(newcomer, "too late");
    change({ members: group.members.filter((id) => id !== orvelId) });
    await tellList("list 3");
    expect(await receive(own, own.waiting.splice(0).reverse())).toEqual(["persisted", "persisted"]);
    expect(await texts()).toHaveLength(3);
  },
);

it("a group of the user's own that this phone doesn't know comes back with a friend's text, and no stranger's", async () => {
  const { orvelId } = member.identity;
  const members = [own.identity.orvelId, orvelId];
  const mine = { id: "group_mine", name: "Mine", members, createdAt: 1 };
  // Signed by `own` instead of the owner: this is what lets the phone recognise the group as the
  // user's.
  group = { ...mine, ...signMetadata(own.identity, mine) };
  const changeContact = async (fields: { pending: boolean }) => {
    await use(own);
    await useContacts.getState().changeContact(orvelId, () => fields);
  };
  await changeContact({ pending: true });
  await write(member, "one");
  // The text of a pending contact doesn't create the group, but it is kept. Once a friend's "two"
  // has brought the group back, "one" is read again and stands before it, though it was stored
  // later.
  expect(await receive(own)).toEqual(["retry"]);
  expect(await db.getGroup(mine.id)).toBeNull();
  await changeContact({ pending: false });
  await write(member, "two");
  expect(await receive(own)).toEqual(["persisted"]);
  expect(await db.getGroup(mine.id)).toMatchObject({ name: "Mine", members });
  await expect.poll(texts).toEqual(["one", "two"]);
});

// The people are made anew before each test, after this table has been read, so the rows hold
// functions that look them up later.
it.each([
  ["goes to the others alone", () => [owner, member]],
  ["counts as sent, where nobody else is in the group", () => [member]],
])("a text that still waits when the user removes somebody %s", async (_, others) => {
  await use(own);
  // Logged out, so that the text is still in the outbox when the member is removed. With the owner
  // left it stays "pending"; with nobody left there is nothing to wait for, and it becomes "sent"
  // before any connection.
  setLoggedIn(false);
  const { identity } = own;
  useIdentity.setState({ identity });
  const { createGroup, removeMember } = useGroups.getState();
  const members = [own, ...others()].map((person) => person.identity.orvelId);
  const { id: groupId } = await createGroup("Own", members, "");
  const bubbleId = `about her, to ${members.length}`;
  await sendGroupMessage({ identity, groupId, plaintext: "about her", bubbleId });
  await removeMember(groupId, member.identity.orvelId);
  const statusBefore = (await db.getMessage(bubbleId))?.deliveryStatus;
  expect(statusBefore).toBe(others().length > 1 ? "pending" : "sent");
  setLoggedIn(true);
  await flushOutbox(identity);
  // Each recipient gets the text under an id made from the bubble's and their own, so that id
  // tells whose envelope it is.
  const got = ({ identity, waiting }: Person) =>
    waiting.some(({ id }) => id === groupMessageId(bubbleId, identity.orvelId));
  expect([owner, member].map(got)).toEqual([others().length > 1, false]);
  expect(await db.getMessage(bubbleId)).toMatchObject({ deliveryStatus: "sent" });
});

it("what is written to somebody who is back is read, though the list comes later", async () => {
  const { members } = group;
  change({ members: members.filter((id) => id !== own.identity.orvelId) });
  await tellList("list 1");
  await write(member, "without you");
  expect(await receive(own)).toEqual(["persisted", "persisted"]);
  expect(await db.getGroup(group.id)).toMatchObject({ removed: true });

  // The members from before the removal, under a version that is newer than it. The text comes
  // ahead of "list 2" and has to be read even though the phone still holds the group as removed.
  change({ members });
  await write(member, "you again");
  await tellList("list 2");
  expect(await receive(own)).toEqual(["persisted", "persisted"]);
  await expect.poll(() => db.loadMessagesByChat(group.id)).toHaveLength(2);
  expect(await texts()).toEqual(["welcome", "you again"]);
});

it("the one-time prekey that somebody blocked has used is gone like any other", async () => {
  const blocked = await newPerson();
  await introduce(blocked, own);
  await introduce(own, blocked);
  change({ members: [...group.members, blocked.identity.orvelId] });
  await tellList("list");
  await receive(own);
  await useContacts.getState().setBlocked(blocked.identity.orvelId, true);
  await mirrorPreKeys(own.slot, own.preKeys);
  const { keyId = 0 } = own.preKeys.oneTimePreKeys[0] ?? {};
  // Without this check a key that was never mirrored would also pass as used up below.
  expect(await loadMirroredOpk(own.slot, keyId)).not.toBeNull();
  await write(blocked, "can you read this?");
  expect(await receive(own)).toEqual(["persisted"]);
  await expect.poll(() => loadMirroredOpk(own.slot, keyId)).toBeNull();
  expect(await texts()).toEqual(["welcome"]);
});

it.each([
  ["that isn't here", false],
  ["whose list the stranger has made up", true],
])("a stranger's texts to a group %s wait in small numbers", async (_, isHere) => {
  const stranger = await newPerson();
  for (const [one, other] of [
    [own, stranger],
    [stranger, own],
  ] as const) {
    await introduce(one, other);
  }
  await use(own);
  await useContacts.getState().changeContact(stranger.identity.orvelId, () => ({ pending: true }));
  if (isHere) change({ members: [...group.members, stranger.identity.orvelId] });
  // The signature of the counts is taken off after `change` has signed, so the stranger's place in
  // the list isn't vouched for. In the other case the id belongs to no group on the phone.
  group = { ...group, ...(!isHere && { id: "group_none" }), countsSig: undefined };
  for (const text of numbered("a", 45)) await write(stranger, text);
  const outcomes = await receive(own);
  // `waitForGroup` keeps 40 messages of one sender. The 41st finds 40 others there and, coming
  // from a stranger, is given up: "persisted" means that it won't be sent again.
  expect(outcomes.filter((outcome) => outcome === "retry")).toHaveLength(40);
  expect(outcomes.slice(40)).toEqual(Array(5).fill("persisted"));
});

it("what a member gets once more names the text before it as that member knows it", async () => {
  await use(own);
  const { identity } = own;
  for (const plaintext of ["one", "two", "three"]) {
    const poll = plaintext === "two" && { msgType: "poll", pollId: "poll", bubbleId: "poll" };
    await sendGroupMessage({ identity, groupId: group.id, plaintext, ...poll });
  }
  const mediaUri = "data:image/jpeg;base64,AQID";
  const picture = { text: `[image:${mediaUri}][post:g]`, msgType: "image", mediaUri };
  await sendPostToGroup({ ...picture, identity, groupId: group.id, bubbleId: "picture" });
  // Empties the outbox, so that the jobs loaded below are just those of the repetition.
  await flushOutbox(identity);
  const since = { written: 0, left: 0 };
  await repeatToMember(identity, member.identity.orvelId, since, 1);
  const jobs = await db.loadOutboxJobs();
  const payloads = await Promise.all(jobs.map(db.loadJobPayload));
  const repeated = payloads.map((payload) => JSON.parse(payload ?? ""));
  const places = repeated.map(({ formerPlace }) => formerPlace.after);
  // A text has another id for each recipient, so the one before it is named by the id of this
  // member's own job. A poll has the same id for everybody, hence "poll". The first has null,
  // although the owner's "welcome" precedes it in the chat.
  expect(places).toEqual([null, jobs[0]?.msgId, "poll", jobs[2]?.msgId]);
  expect(repeated.at(-1).body).toBe(picture.text);
});

it("a member who asks for everything all the time isn't sent the group's list and picture each time", async () => {
  await use(own);
  const { identity } = own;
  const { orvelId } = member.identity;
  const members = [identity.orvelId, orvelId];
  const fields = { id: "group_own", name: "Own", members, createdAt: 1, adminId: identity.orvelId };
  await db.saveGroup({ ...fields, ...signMetadata(identity, fields) });
  let sent = 0;
  for (let i = 0; i < 30; i++) {
    await repeatToMember(identity, orvelId, { written: 0, left: 0 }, 1);
    sent += (await db.loadOutboxJobs()).filter(({ groupId }) => groupId === fields.id).length;
    // What is left in the outbox would be counted again in the next round. Of 30 requests, 10
    // bring something of this group.
    await db.withDb((connection) => connection.execute("DELETE FROM outbox"));
  }
  expect(sent).toBe(10);
});

it("texts that were kept back until a member had answered leave in their order, whatever begins anew", async () => {
  await use(own);
  setLoggedIn(false);
  const { identity } = own;
  const restored = { ...group, id: "group_restored" };
  await db.withDb((connection) => db.addMissingGroups(connection, [restored]));
  const texts = numbered("text", 8);
  const writing = texts.map((plaintext) =>
    sendGroupMessage({ identity, groupId: restored.id, plaintext, bubbleId: plaintext }),
  );
  // All eight have to be stored and held back before the answer is noted. The sending promises
  // can't be awaited here, for they end only after it.
  await expect
    .poll(async () => (await db.loadOrphanedOfChat(restored.id)).length)
    .toBe(texts.length);
  await noteAnswer(identity, restored.id);
  const { orvelId } = owner.identity;
  let isSent = false;
  const sending = Promise.all(writing).then(() => {
    isSent = true;
  });
  // Restarts the owner's jobs over and over while the texts are leaving, so that a restart falls
  // between them. Their order must not depend on it.
  while (!isSent) await db.restartJobsTo(orvelId, 0);
  await sending;
  const jobs = (await db.loadDueOutboxJobs(Date.now())).filter(
    ({ groupId, recipientOrvelId }) => groupId === restored.id && recipientOrvelId === orvelId,
  );
  expect(jobs.map(({ bubbleId }) => bubbleId)).toEqual(texts);
});

it("what an ended app has kept back goes first, though nobody waits for the answer any more", async () => {
  await use(own);
  setLoggedIn(false);
  const { identity } = own;
  const restored = { ...group, id: "group_restored" };
  await db.withDb((connection) => db.addMissingGroups(connection, [restored]));
  const texts = numbered("text", 3);
  const [first = "", second = "", third = ""] = texts;
  for (const [i, id] of [first, second].entries()) {
    const fields = { chatId: restored.id, direction: "out", type: "text" } as const;
    // Stored as pending without any job, as an app leaves them that ends before sending. Adding
    // `i` makes the second later than the first even within the same millisecond.
    const message = { ...fields, id, body: id, createdAt: i + Date.now(), mediaUri: null };
    await useMessages.getState().append({ ...message, deliveryStatus: "pending" });
  }
  await noteAnswer(identity, restored.id);
  // Begun in the wrong order, and together with a new text. The jobs still have to follow the
  // order in which the texts were written.
  await Promise.all([
    sendInterrupted(identity, second),
    sendInterrupted(identity, first),
    sendGroupMessage({ identity, groupId: restored.id, plaintext: third, bubbleId: third }),
  ]);
  const jobs = (await db.loadDueOutboxJobs(Date.now())).filter(
    ({ groupId, recipientOrvelId }) =>
      groupId === restored.id && recipientOrvelId === owner.identity.orvelId,
  );
  expect(jobs.map(({ bubbleId }) => bubbleId)).toEqual(texts);
});

it("the picture of a post takes no more room than it has to, and can be sent once more", async () => {
  await use(own);
  setLoggedIn(false);
  const mediaUri = `data:image/jpeg;base64,${"A".repeat(2_000_000)}`;
  const [text, bubbleText] = [`[image:${mediaUri}][post:g]news`, "[post:g]news"];
  const post = { text, bubbleText, msgType: "image", mediaUri, bubbleId: "post" };
  const { identity } = own;
  // Gives the payload as it is in the outbox right now, or an empty string when the post has no
  // job there.
  const waiting = async () => {
    const job = (await db.loadOutboxJobs()).find(({ bubbleId }) => bubbleId === "post");
    return (job && (await db.loadJobPayload(job))) ?? "";
  };
  await sendPostToGroup({ ...post, identity, groupId: group.id });
  const payload = await waiting();
  expect(() => needRoomFor(payload)).not.toThrow();

  await db.failWaitingMessages(group.id);
  expect(await waiting()).toBe("");
  useMessages.getState().showDelivery(group.id, "post", "failed");
  expect(await retryFailedMessage(identity, group.id, "post")).toBe(true);
  // Retrying gets only the ids, so the body has to be put together again from what is stored,
  // picture included. The comparison is made first, so a mismatch reports `false` instead of
  // printing two million characters.
  expect(JSON.parse(await waiting()).body === JSON.parse(payload).body).toBe(true);
});
