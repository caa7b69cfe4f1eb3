/*
 * Runs many envelopes of one sender through the receiving code at once and checks that the outcome
 * is the same as if each had come alone. Two people share a fake relay: sending fills the
 * receiver's `waiting` list, receiving takes from it, and the checks read the chat back from the
 * receiver's side. Besides plain order, the cases cover repeats, deletions, forged or oddly named
 * envelopes, a block in the middle, a failing write and mailbox news in group texts.
 */
import { beforeEach, expect, it } from "vitest";
import { encryptMessageV2 } from "@/crypto/envelope";
import type { RatchetSession } from "@/crypto/ratchet";
import * as db from "@/db/local";
import { generateMailboxRoot, getContactMailboxRoot } from "@/net/mailboxId";
import { useContacts } from "@/store/contacts";
import { useMessages } from "@/store/messages";
import type { WireEnvelope } from "@/types/wire";
import { fromB64, toB64 } from "@/utils/encoding";
import {
  introduce,
  newPerson,
  type Person,
  receive,
  receiveAtOnce,
  relay,
  send,
  sendPayload,
  startFakeRelay,
  take,
  texts,
  use,
} from "../../../test/people";
import { encryptInSession } from "../sending/transmit";

let own: Person;
let peer: Person;

// Each side has to have read something from the other before a test starts: `storeTexts` takes
// nothing together while there is no current session or its `readAt` is null.
beforeEach(async () => {
  startFakeRelay();
  own = await newPerson();
  peer = await newPerson();
  await introduce(own, peer);
  await introduce(peer, own);
  await send(peer, own, "hello");
  await receive(own);
  await send(own, peer, "yes?");
  await receive(peer);
});

/**
 * Sent one after the other, so that place, text and id agree: index 7 is "text 7" under "id-7",
 * which deletions and the trigger below rely on.
 */
const sendAll = async (count: number): Promise<string[]> => {
  const sent = Array.from({ length: count }, (_, i) => `text ${i}`);
  for (const [i, text] of sent.entries()) await send(peer, own, text, `id-${i}`);
  return sent;
};
/**
 * The prefix leaves out "hello" and "yes?" from the set-up.
 */
const received = async () => (await texts(own, peer)).filter((text) => text.startsWith("text"));

it("shows texts that have waited together at once, in their order, and once only", async () => {
  // The deletion goes out before its text, so "id-7" must stay away although it comes later.
  await sendPayload(peer, own, { type: "msg_delete", text: "id-7" }, "deletion");
  const sent = await sendAll(40);
  await send(peer, own, "text 39", "id-39"); // the relay's answer was lost
  // A copy, taken before the list is emptied: the same envelopes are handed in a second time
  // below.
  const repeated = own.waiting.slice(0, 20);
  let changes = 0;
  const stop = useMessages.subscribe(() => void changes++);
  const outcomes = await receiveAtOnce(own);
  stop();
  // One deletion, 40 texts and one repeat make 42; the repeat counts as persisted, too.
  expect(outcomes).toEqual(Array(42).fill("persisted"));
  // Storing text by text would change the store about 40 times.
  expect(changes).toBeLessThan(10);
  await receiveAtOnce(own, repeated);
  expect(await received()).toEqual(sent.toSpliced(7, 1));
  expect(await db.countSinceUnread(peer.identity.orvelId)).toBe(40);
});

it("lets an odd one among them cost only itself", async () => {
  const other = {
    id: "id-taken",
    chatId: "other",
    direction: "out",
    body: "",
    createdAt: 1,
  } as const;
  await use(own);
  await db.saveMessage(other);
  const before = await sendAll(5);
  await sendPayload(peer, own, { type: "typing", text: "{}" }, "typing");
  await send(peer, own, "text under a taken id", "id-taken");
  await send(peer, own, "text without an id", "../id");
  await sendPayload(peer, own, { type: "msg_delete", text: "id-4" }, "deletion");
  await send(peer, own, "text at the end", "end");
  const [first, ...rest] = own.waiting.splice(0) as [WireEnvelope, ...WireEnvelope[]];
  // Under an id of its own, so that it isn't passed over as a repeat of the first.
  const forged = { ...first, id: "forged", ciphertext: `AAAA${first.ciphertext.slice(4)}` };
  // What becomes of the forged one is left open, as long as there is an outcome; its neighbours
  // must all be persisted.
  expect(await receiveAtOnce(own, [first, forged, ...rest])).toEqual(
    [first, forged, ...rest].map((one) => (one === forged ? expect.anything() : "persisted")),
  );
  expect(await received()).toEqual([
    ...before.slice(0, 4),
    "text under a taken id",
    "text without an id",
    "text at the end",
  ]);
});

it.each([
  ["blocked", (id: string) => useContacts.getState().setBlocked(id, true)],
  ["removed for good", (id: string) => useContacts.getState().removeContact(id, { block: true })],
])("shows nothing of somebody who is %s while it waits", async (_, block) => {
  await sendAll(10);
  await sendPayload(peer, own, { type: "typing", text: "{}" }, "typing");
  await use(own);
  const envelopes = own.waiting.splice(0);
  // Not awaited yet: the block has to be under way while the envelopes are taken.
  const blocked = block(peer.identity.orvelId);
  const outcomes = await Promise.all(envelopes.map((envelope) => take(own, envelope)));
  await blocked;
  // They still count as persisted, though nothing of them is shown.
  expect(new Set(outcomes)).toEqual(new Set(["persisted"]));
  expect(await received()).toEqual([]);
});

it("keeps back only the one that can't be stored, until it can", async () => {
  const sent = await sendAll(10);
  const envelopes = own.waiting.splice(0);
  await use(own);
  const run = (sql: string) => db.withDb((connection) => connection.execute(sql));
  // The joint write fails because of this one row. `readFirstOf` then marks all of them as alone,
  // and each is stored by itself, so only index 6 is rejected.
  await run(`CREATE TEMP TRIGGER full BEFORE INSERT ON handled_envelopes
             WHEN NEW.envelope_id = 'id-6' BEGIN SELECT RAISE(ABORT, 'disk full'); END`);
  const outcomes = await Promise.allSettled(envelopes.map((envelope) => take(own, envelope)));
  expect(outcomes.flatMap(({ status }, i) => (status === "rejected" ? [i] : []))).toEqual([6]);
  expect(await received()).toEqual(sent.toSpliced(6, 1));
  await run("DROP TRIGGER full");
  expect(new Set(await receiveAtOnce(own, envelopes))).toEqual(new Set(["persisted"]));
  // Sorted, since "text 6" is stored after newer ones. The nine others come again here and must
  // not show twice.
  expect((await received()).sort()).toEqual(sent.sort());
});

it("hears of new mailboxes from texts to a group that were written before any answer", async () => {
  const [ana, ben] = [await newPerson(), await newPerson()];
  await introduce(ana, ben);
  await introduce(ben, ana);
  const members = [ana.identity.orvelId, ben.identity.orvelId];
  const group = {
    id: "group_abcdefghi",
    name: "Hikers",
    members,
    createdAt: 1,
    adminId: members[0],
  };
  // Builds the envelope by hand, since the introduction has to carry a mailbox root that the test
  // chooses.
  const write = async (id: string, root: Uint8Array, fields: object) => {
    await use(ben);
    const { orvelId, publicKeyB64, signingPublicKey, signingSecretKey } = ben.identity;
    const block = { ik: publicKeyB64, relay: null, root: toB64(root) };
    const introduction = { block, senderSigningPublicKey: signingPublicKey };
    const key = fromB64(ana.identity.publicKeyB64);
    const payload = JSON.stringify(fields);
    const build = (session: RatchetSession) => ({
      event: "envelope:v2" as const,
      ...encryptMessageV2(
        payload,
        orvelId,
        key,
        signingSecretKey,
        session,
        relay.time,
        introduction,
      ),
    });
    const { wire } = await encryptInSession(members[0] ?? "", toB64(key), ben.identity, build);
    ana.waiting.push({ id, to: members[0] ?? "", ...wire, createdAt: ++relay.time });
  };
  const [before, after] = [generateMailboxRoot(), generateMailboxRoot()];
  await write("first", before, { type: "direct_msg", text: "hello" });
  // Read by itself first, so that the three group texts find a session to continue.
  await receive(ana);
  await db.saveGroup(group);
  for (const id of ["one", "two", "three"]) {
    const { id: groupId, name: groupName } = group;
    const told = { groupId, groupName, members, groupCreatedAt: 1, adminId: members[0] };
    await write(id, after, { type: "group_msg", ...told, senderName: "Ben", body: id });
  }
  expect(await receiveAtOnce(ana)).toEqual(Array(3).fill("persisted"));
  // The root from the group texts has replaced the one that came with "first".
  expect(await getContactMailboxRoot(members[1] ?? "")).toEqual(after);
});
