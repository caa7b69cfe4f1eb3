/*
 * Stores texts that name absent ones, or receipts that do, and checks with `loadGaps` from which
 * time the sender is asked for them and when there is nothing left to ask. Nothing here resets the
 * tables or the learnt relay time between tests, so some of them clear rows, use sender names of
 * their own or tell the relay time anew. The last two check what else depends on these clocks: the
 * place of a late text in its chat, and which own messages are sent once more.
 */
import { expect, it, vi } from "vitest";
import { learnRelayTime } from "@/net/relayClock";
import * as db from "../local";
import { noteRestored } from "./textGaps";

const HOUR_MS = 3_600_000;
const now = Date.now();
/**
 * Twelve hours back, whatever the time of day: even the latest hour used below, noon + 5, is still
 * in the past.
 */
const noon = now - 12 * HOUR_MS;

const store = (senderId: string, chatId: string, sentAt: number, names: string[] = []) => {
  const id = `${senderId} ${chatId} ${sentAt}`;
  const message = { id, chatId, senderId, direction: "in", body: "", createdAt: sentAt } as const;
  // The gap carries the time of the text that names it, so only texts sent before that one can
  // count as the last before the gap.
  const missingTexts = names.length > 0 ? [{ chatId, names, sentAt }] : [];
  return db.insertReceivedMessage(message, false, { senderId, envelopeId: id, missingTexts });
};

// Hours after noon; the gap is always named at 4. A last text at 1 and a joining at 2 give 2, the
// later one. A joining at 5 comes after the gap was named, so it doesn't count and the last text
// at 2 does.
it.each([
  { what: "a friend's last text", last: 2, since: 2 },
  { what: "when this phone was new, if its backup had no text of a friend", since: 0 },
  { what: "a member's last text", last: 2, joined: 1, since: 2 },
  { what: "the return to a group", last: 1, joined: 2, since: 2 },
  { what: "the last text though the group was still on its way", last: 2, joined: 5, since: 2 },
  { what: "a member's coming", joined: 2, since: 2 },
])("texts are asked for since $what", async ({ what, last, joined, since }) => {
  const senderId = `sender ${what}`;
  const chatId = joined === undefined ? senderId : `group ${what}`;
  const at = (hour: number) => noon + hour * HOUR_MS;
  // The oldest handled envelope of any sender tells since when this phone gets texts. One row at
  // noon fixes that, so a friend without a last text is asked from hour 0.
  await db.withDb(async (connection) => {
    await connection.run("DELETE FROM handled_envelopes");
    await connection.run("INSERT INTO handled_envelopes VALUES ('any', 'any', ?)", [noon]);
    const member = [chatId, senderId, at(joined ?? 0)];
    if (joined) await connection.run("INSERT INTO group_members VALUES (?, ?, ?)", member);
  });
  if (last) await store(senderId, chatId, at(last));
  await store(senderId, chatId, at(4), ["missing"]);
  expect(await db.loadGaps(senderId, true)).toEqual({
    ...{ since: at(since), askedAt: 0 },
    sinceIn: { [chatId]: at(since) },
  });
  const person = { recipientOrvelId: senderId, recipientPubkeyB64: "" };
  const request = { jobId: "request", msgId: "request", payload: "", kind: "group" } as const;
  const ask = () => db.askForGaps(senderId, true, { ...request, ...person });
  // Two of three requests are used up, so one is left: the null after the deletion doesn't come
  // from a spent count.
  for (const _ of [1, 2]) await ask();
  expect(await db.loadGaps(senderId, true)).not.toBeNull();
  await db.deleteContactMessages(chatId);
  expect(await db.loadGaps(senderId, true)).toBeNull();
});

it.each([
  { what: "there is an identity", phone: "new", since: noon },
  { what: "its backup was made", phone: "restored", since: noon + HOUR_MS },
])("the first text that a $phone phone gets has others asked for since $what", async (one) => {
  // The row that `noteRestored` writes puts the identity's time out of play. Without it the gap
  // begins at noon, with it an hour later, when the backup was made.
  await db.withDb(async (connection) => {
    await connection.run("DELETE FROM handled_envelopes");
    await connection.run("INSERT INTO identity VALUES ('self', '', '', '', ?)", [noon]);
    if (one.phone === "restored") await noteRestored(connection, one.since);
  });
  await store(one.phone, one.phone, now, ["missing"]);
  expect(await db.loadGaps(one.phone, true)).toMatchObject({ since: one.since });
  await db.withDb((connection) => connection.run("DELETE FROM identity"));
});

it("a clock that was days ahead when somebody was unblocked holds off no request", async () => {
  const contact = { orvelId: "friend", publicKeyB64: "", name: "", verified: false, addedAt: 1 };
  await db.saveContact({ ...contact, blocked: true });
  // The end of the block is noted 72 hours ahead. `gapBegin` passes over such a time when it is a
  // day or more in the future; otherwise the text of noon would seem to be from before the
  // unblocking, and no gap would be noted.
  const clock = vi.spyOn(Date, "now").mockReturnValue(now + 72 * HOUR_MS);
  await db.saveContact(contact);
  clock.mockRestore();
  await store("friend", "friend", noon);
  await store("friend", "friend", now, ["missing"]);
  expect(await db.loadGaps("friend", true)).toEqual({
    ...{ since: noon, askedAt: 0 },
    sinceIn: { friend: noon },
  });
});

it("who has left a group isn't asked for what is missing there", async () => {
  await db.withDb((connection) =>
    connection.run("INSERT INTO group_members VALUES ('left', 'leaver', ?)", [noon]),
  );
  await store("leaver", "left", now, ["missing"]);
  expect(await db.loadGaps("leaver", true)).not.toBeNull();
  // The gap itself stays in its table with its requests. It is no longer open because the sender
  // of a group's text must still be a member.
  await db.withDb((connection) => connection.run("DELETE FROM group_members", []));
  expect(await db.loadGaps("leaver", true)).toBeNull();
});

it("texts are asked for since the one before the gap, also when the clock is set meanwhile", async () => {
  const sentAt = noon + HOUR_MS;
  await store("ana", "ana", noon);
  await store("ana", "ana", sentAt);
  // The relay is now four hours ahead of this phone. The gap's begin is turned into the phone's
  // time and back into relay time, so noon has to come out unchanged. The text sent at `sentAt`
  // itself isn't before the gap, which leaves the one of noon.
  learnRelayTime(JSON.stringify({ error: "stale_signature", now: Date.now() + 4 * HOUR_MS }));
  const missingTexts = [{ chatId: "ana", names: ["missing"], sentAt }];
  await db.saveReceipt({ senderId: "ana", missingTexts });
  expect(await db.loadGaps("ana", true)).toMatchObject({ since: noon });
});

it.each(["a friend", "a member"])(
  "the first text of %s is asked for after the clock was put back",
  async (who) => {
    const chatId = who === "a friend" ? who : "group";
    await db.withDb(async (connection) => {
      await connection.run("DELETE FROM handled_envelopes");
      await connection.run("INSERT INTO handled_envelopes VALUES ('any', 'any', ?)", [noon]);
      if (chatId !== who) {
        await connection.run("INSERT INTO group_members VALUES (?, ?, ?)", [chatId, who, noon]);
      }
    });
    // With the relay four hours ahead, noon + 5 is noon + 1 by this phone. What was noted at noon
    // may be from before the clock was put back, so it counts as noon - 4, which is noon again in
    // relay time.
    learnRelayTime(JSON.stringify({ error: "stale_signature", now: Date.now() + 4 * HOUR_MS }));
    const missingTexts = [{ chatId, names: ["missing"], sentAt: noon + 5 * HOUR_MS }];
    await db.saveReceipt({ senderId: who, missingTexts });
    expect(await db.loadGaps(who, true)).toMatchObject({ since: noon });
  },
);

it("a missing text stands above the one that has named it, though its writer tells a later time", async () => {
  const clock = vi.spyOn(Date, "now").mockReturnValue(now);
  // Phone and relay both say `now` here, which ends the four hours of difference told before.
  learnRelayTime(JSON.stringify({ error: "stale_signature", now }));
  clock.mockRestore();
  await store("late", "late", now - HOUR_MS, ["missing one"]);
  const message = { id: "missing one", chatId: "late", senderId: "late", direction: "in" } as const;
  // The writer's time is five hours after the text that names this one, so sorting by it would put
  // the missing text below.
  const formerPlace = { writtenAt: now + 4 * HOUR_MS, after: null };
  await db.insertReceivedMessage({ ...message, body: "", createdAt: now, formerPlace });
  const ids = (await db.loadMessagesByChat("late")).map(({ id }) => id);
  expect(ids).toEqual(["missing one", `late late ${now - HOUR_MS}`]);
});

it("what left while the clock was hours behind is sent once more to whoever has missed it since", async () => {
  const clock = vi.spyOn(Date, "now").mockReturnValue(now - 3 * HOUR_MS);
  const tell = () => learnRelayTime(JSON.stringify({ error: "stale_signature", now }));
  // Told while the phone is three hours behind, so that the message is saved with the difference
  // known. The second call, after the clock is right again, takes the difference away.
  tell();
  const own = { id: "own", chatId: "reader", direction: "out", deliveryStatus: "sent" } as const;
  await db.saveMessage({ ...own, body: "", createdAt: Date.now() });
  clock.mockRestore();
  tell();
  const found: string[] = [];
  // By `createdAt` the message is three hours old and misses the bound of one hour ago; the time
  // noted in relay time has to let it through.
  const since = { written: 0, left: now - HOUR_MS };
  await db.forSentMessages("reader", "reader", since, async (messages) => {
    found.push(...messages.map(({ id }) => id));
  });
  expect(found).toEqual(["own"]);
});
