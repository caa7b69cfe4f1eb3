/*
 * Stores messages, receipts, contacts and outbox jobs while the device's clock or the relay's is
 * wrong, then checks the order, times and decisions that come out. A spy on `Date.now` moves the
 * device's clock, and `tell` passes on what a relay says the time is. Each test tells a time
 * before it stores anything, and several call `db.bringBackFromFuture` once the clock or the relay
 * is right again.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { learnRelayTime } from "@/net/relayClock";
import * as db from "../local";

const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;
const DAY_MS = 24 * HOUR_MS;
/**
 * Read once at load, so an unmocked `Date.now()` is slightly later. Where times stored by the real
 * clock are compared, they are therefore rounded to days.
 */
const now = Date.now();
const tell = (time: number) =>
  learnRelayTime(JSON.stringify({ error: "stale_signature", now: time }));
afterEach(() => void vi.restoreAllMocks());
beforeEach(() =>
  db.withDb((one) =>
    one.execute("DELETE FROM messages; DELETE FROM handled_envelopes; DELETE FROM outbox"),
  ),
);

/** As `bubbleOf` gives it. */
const arrive = (chatId: string, id: string, relayTime: number, ownTime: number, more = {}) =>
  db.insertReceivedMessage(
    {
      id,
      chatId,
      senderId: chatId,
      direction: "in",
      body: "",
      createdAt: ownTime,
      sentAt: relayTime,
      ...more,
    },
    false,
    { senderId: chatId, envelopeId: id },
    "end",
  );
const ids = async (chatId: string) => (await db.loadMessagesByChat(chatId)).map(({ id }) => id);

test.each([
  ["ahead by hours", 3 * HOUR_MS],
  ["ahead by weeks", 70 * DAY_MS],
  ["behind by hours", -3 * HOUR_MS],
  ["behind by days", -3 * DAY_MS],
])(
  "what is sent once more stands in its place though the relay's clock was %s",
  async (_, lieMs) => {
    const clock = vi.spyOn(Date, "now");
    const at = (minutes: number) => clock.mockReturnValue(now - minutes * MINUTE_MS);
    at(60);
    tell(Date.now());
    await arrive("ben", "0", Date.now(), Date.now());
    at(50);
    tell(Date.now() + lieMs);
    // With the relay 3 hours ahead, "1" gets a `sentAt` 130 minutes after `now` (180 - 50), while
    // its `createdAt` stays 50 minutes before. By `sentAt` alone it would land behind "3".
    await arrive("ben", "1", Date.now() + lieMs, Date.now());
    at(40);
    tell(Date.now());
    await db.bringBackFromFuture(Date.now()); // as after each answer of the relay
    const writtenAt = Date.now();
    at(30);
    await arrive("ben", "3", Date.now(), Date.now());
    expect(await ids("ben")).toEqual(["0", "1", "3"]);
    at(0);
    // It comes last, half an hour after "3", so only `formerPlace` can tell its place: written 40
    // minutes before `now`, behind "1".
    await arrive("ben", "2", Date.now(), Date.now(), { formerPlace: { writtenAt, after: "1" } });
    expect(await ids("ben")).toEqual(["0", "1", "2", "3"]);
  },
);

test.each([3 * HOUR_MS, 11 * HOUR_MS, DAY_MS, 70 * DAY_MS])(
  "a missing text stands between those around it though its writer tells a time %i ms too early",
  async (lieMs) => {
    tell(now);
    const at = (minutes: number) => now - minutes * MINUTE_MS;
    for (const [id, minutes] of [
      ["0", 600],
      ["1", 300],
      ["2", 60],
      ["4", 20],
    ] as const)
      await db.insertReceivedMessage(
        {
          id,
          chatId: "dora",
          senderId: "dora",
          direction: "in",
          body: "",
          createdAt: at(minutes),
          sentAt: at(minutes),
        },
        false,
        {
          senderId: "dora",
          envelopeId: id,
          ...(id === "4" && {
            missingTexts: [{ chatId: "dora", names: ["3"], sentAt: at(minutes) }],
          }),
        },
        "end",
      );
    // Told 3 hours too early, 40 minutes become 220, which falls between "1" at 300 and "2" at 60.
    // With 11 hours it is 700, before even "0". So the time alone would misplace it.
    await arrive("dora", "3", now, now, { formerPlace: { writtenAt: at(40) - lieMs, after: "2" } });
    expect(await ids("dora")).toEqual(["0", "1", "2", "3", "4"]);
  },
);

test.each(["the one before it is here", "it came once, and couldn't be read"])(
  "a text that a much later one has named stands where it was written: %s",
  async (known) => {
    tell(now);
    const at = (days: number) => now - days * DAY_MS;
    const repeat = (id: string, after: string, days: number) =>
      arrive("hal", id, now, now, { formerPlace: { writtenAt: at(days), after } });
    // In the first case "1" is stored and can be found as the text before "2". In the second there
    // is no "1", only a receipt that "2" was missed, sent 7 days ago.
    if (known.includes("is here")) await arrive("hal", "1", at(10), at(10));
    else await db.saveReceipt({ senderId: "hal", missed: { id: "2", sentAt: at(7) } });
    await arrive("hal", "4", at(6), at(6));
    await arrive("hal", "5", at(5), at(5));
    // This dates "2" to 1 day ago, though it was written 9 days ago. Were that date taken for its
    // place, "2" would stand behind "5".
    const missingTexts = [{ chatId: "hal", names: ["2"], sentAt: at(1) }]; // it was the last to leave
    await db.saveReceipt({ senderId: "hal", missingTexts });
    await arrive("hal", "6", at(1), at(1));
    await repeat("2", "1", 9);
    await repeat("3", "2", 8);
    // "1" is stored in only one of the two cases, so it is left out of the comparison.
    expect((await ids("hal")).filter((id) => id !== "1")).toEqual(["2", "3", "4", "5", "6"]);
  },
);

test("a text fails after a day though something has waited since the clock was ahead", async () => {
  tell(Date.now());
  const job = {
    recipientOrvelId: "eva",
    recipientPubkeyB64: "",
    payload: "",
    kind: "direct",
    groupId: null,
  } as const;
  const clock = vi.spyOn(Date, "now").mockReturnValue(now + 300 * DAY_MS);
  await db.enqueueOutboxJob({ ...job, jobId: "profile eva", msgId: "p" });
  clock.mockRestore();
  await db.bringBackFromFuture(Date.now());
  // Without a `createdAt`, a job takes the latest date ahead of the clock among those waiting for
  // the same recipient. Had "profile eva" kept its date, this one would be dated 300 days ahead
  // too.
  await db.enqueueOutboxJob({ ...job, jobId: "text", msgId: "text" });
  const text = (await db.loadOutboxJobs()).find(({ jobId }) => jobId === "text");
  expect(Math.round(((text?.createdAt ?? 0) - now) / DAY_MS)).toBe(0);
});

test("a text has its time though it was written before a relay told that the clock was right again", async () => {
  const clock = vi.spyOn(Date, "now").mockReturnValue(now - 6 * HOUR_MS);
  tell(now);
  // The clock is right again, but the relay's last word stems from when it was 6 hours behind.
  // Correcting by those 6 hours would move the text into the future.
  clock.mockReturnValue(now);
  const text = { id: "early", chatId: "kim", direction: "out", body: "", createdAt: now } as const;
  await db.saveMessage(text);
  tell(now);
  await db.bringBackFromFuture(now);
  clock.mockReturnValue(now - 5 * HOUR_MS); // it was put back once more, an hour later
  // Relay and device are 6 hours apart once more, an hour after `now` against 5 hours before it,
  // just as at first. The text must keep its time all the same.
  tell(now + HOUR_MS);
  expect(await db.writtenAt(text)).toBe(now);
});

test("a text isn't older than the one before it, though the clock was put back before the app started", async () => {
  const clock = vi.spyOn(Date, "now").mockReturnValue(now);
  tell(now);
  const write = (id: string, createdAt: number) =>
    db.saveMessage({ id, chatId: "lia", direction: "out", body: "", createdAt }, undefined, "end");
  const before = await write("before", now);
  clock.mockReturnValue(now - 5 * HOUR_MS); // a new process can't tell
  const after = await write("after", Date.now());
  tell(now);
  expect(await db.writtenAt(after)).toBeGreaterThanOrEqual(await db.writtenAt(before));
});

test("what couldn't be stored isn't counted as repeated", async () => {
  tell(Date.now());
  await db.saveMessage({
    id: "lost",
    chatId: "fay",
    direction: "out",
    body: "",
    createdAt: Date.now(),
    deliveryStatus: "sent",
  });
  const since = { written: 0, left: 0 };
  // Ten failures in a row, and each error must reach the caller. None may use up the message: the
  // eleventh call, with the same `since`, still has to find it.
  for (let i = 0; i < 10; i++)
    await expect(
      db.forSentMessages("fay", "fay", since, async () => {
        throw new Error("full");
      }),
    ).rejects.toThrow();
  const found: string[] = [];
  await db.forSentMessages(
    "fay",
    "fay",
    since,
    async (all) => void found.push(...all.map(({ id }) => id)),
  );
  expect(found).toEqual(["lost"]);
});

test("what is lost is asked for in a cleared chat, though its writer was blocked once", async () => {
  tell(Date.now());
  const contact = { orvelId: "gil", publicKeyB64: "", name: "", verified: false, addedAt: 1 };
  const clock = vi.spyOn(Date, "now").mockReturnValue(now - 20 * DAY_MS);
  await db.saveContact({ ...contact, blocked: true });
  await db.saveContact(contact);
  clock.mockRestore();
  await arrive("gil", "g1", now - 5 * HOUR_MS, now - 5 * HOUR_MS);
  await db.deleteContactMessages("gil");
  await db.saveReceipt({
    senderId: "gil",
    missingTexts: [{ chatId: "gil", names: ["g2"], sentAt: now }],
  });
  expect(await db.loadGaps("gil", true)).not.toBeNull();
});

test.each([2, 20, 70])(
  "what comes while a relay says that it is %i days later stands under its own time",
  async (days) => {
    tell(Date.now());
    await arrive("quiet", `q1-${days}`, now - 80 * DAY_MS, now - 80 * DAY_MS);
    tell(Date.now() + days * DAY_MS);
    // Its `createdAt` lags by `days`. Left as it is, the case of 20 would round to -20 below. "q1"
    // is 80 days old, more than the largest difference of 70, so "q2" is the last either way.
    await arrive("quiet", `q2-${days}`, Date.now(), Date.now() - days * DAY_MS);
    tell(Date.now());
    await db.bringBackFromFuture(Date.now());
    const last = (await db.loadMessagesByChat("quiet")).at(-1);
    expect(Math.round(((last?.createdAt ?? 0) - now) / DAY_MS)).toBe(0);
  },
);

test("what somebody writes after a block doesn't stay away, though the clock was ahead when that ended", async () => {
  tell(Date.now());
  const contact = { orvelId: "hal", publicKeyB64: "", name: "", verified: false, addedAt: 1 };
  const clock = vi.spyOn(Date, "now").mockReturnValue(now + 30 * DAY_MS);
  await db.saveContact({ ...contact, blocked: true });
  await db.saveContact(contact);
  clock.mockReturnValue(now + HOUR_MS);
  expect(await db.isPastText("hal", "soon", now + HOUR_MS)).toBe(false);
  await db.bringBackFromFuture(Date.now());
  clock.mockReturnValue(now + 40 * DAY_MS);
  // Sent 20 days after `now`, it would count as past if the end of the block still stood at 30
  // days.
  expect(await db.isPastText("hal", "later", now + 20 * DAY_MS)).toBe(false);
  await db.saveContact({ ...contact, blocked: true });
  await db.saveContact(contact);
  // This block ended at 40 days, so the same 20 days now lie before its end. It shows that the
  // check can also say yes.
  expect(await db.isPastText("hal", "later", now + 20 * DAY_MS)).toBe(true);
});

test("a text that was on its way at a missed call comes, though the chat was deleted after that", async () => {
  tell(now);
  const at = (minutes: number) => now - minutes * MINUTE_MS;
  await arrive("ida", "i1", at(60), at(60));
  const call = { id: "call", chatId: "ida", direction: "in", body: "[call:missed]" } as const;
  await db.saveMessage({ ...call, createdAt: at(20) });
  await db.deleteContactMessages("ida");
  expect(await db.isPastText("ida", "i0", at(90))).toBe(true);
  // The limit is the last text that came, at 60 minutes, and not the call at 20 or the deletion.
  // So 90 is past and 40 isn't.
  expect(await db.isPastText("ida", "i2", at(40))).toBe(false);
  expect(await db.loadPastTexts()).toContainEqual({ chatId: "ida", id: "i1", sentAt: at(60) });
});

test("a deletion for everyone is told as long as others, though the clock is ahead by months", async () => {
  vi.spyOn(Date, "now").mockReturnValue(now + 100 * DAY_MS);
  tell(now);
  const job = { jobId: "j", msgId: "j", recipientOrvelId: "jil", recipientPubkeyB64: "" };
  await db.takeBack("secret", { ...job, payload: "", kind: "direct", groupId: null });
  await db.forgetOldMail();
  expect(await db.loadTakenBackOf("jil", Date.now() - DAY_MS)).toEqual(["secret"]);
});

test("a text that was lost after its chat was deleted comes, though its writer tells a time before that", async () => {
  tell(now);
  const at = (minutes: number) => now - minutes * MINUTE_MS;
  await arrive("kai", "k1", at(60), at(60));
  await db.deleteContactMessages("kai");
  const missingTexts = [{ chatId: "kai", names: ["k2"], sentAt: at(20) }];
  await db.saveReceipt({ senderId: "kai", envelopeId: "k3", missingTexts });
  expect(await db.isPastText("kai", "k0", at(90))).toBe(true);
  // It tells the same 90 minutes as "k0", which counts as past. The difference is that a receipt
  // named "k2" as missing after the chat was deleted.
  expect(await db.isPastText("kai", "k2", at(90))).toBe(false);
});
