/*
 * Checks when and in what order queued messages leave, by running the outbox on a local database
 * against a fake relay. A test stores bubbles and jobs, logs in with a handler that accepts,
 * refuses or throws, and flushes; then it compares the envelopes with the jobs left over and the
 * status of the bubbles. Order counts at both ends: the first test needs an orphan check that
 * hasn't run yet, and the last leaves triggers behind that make writes fail.
 */
import { afterEach, beforeAll, beforeEach, describe, expect, test, vi } from "vitest";
import { createIdentity, type Identity } from "@/crypto/identity";
import { vault } from "@/crypto/vault";
import {
  enqueueOutboxJob,
  getMessage,
  loadOutboxJobs,
  saveMessage,
  setActiveDbSlot,
  withDb,
} from "@/db/local";
import { moveToProfile } from "@/db/profileWork";
import { pause } from "@/platform/time/pause";
import { useContacts } from "@/store/contacts";
import { resetMessages } from "@/store/messages";
import { usePreferences } from "@/store/preferences";
import type { Contact } from "@/types/contact";
import type { Message } from "@/types/message";
import type { WireEnvelope } from "@/types/wire";
import { DAY_MS } from "@/utils/durations";
import { addPeer, goOffline, logInToFakeRelay } from "../../test/fakeRelay";
import {
  armOutboxScheduler,
  cancelOutboxScheduler,
  directJob,
  enqueueForRetry,
  flushOutbox,
  isOutboxJobExpired,
  markSendFailedIfNotQueued,
  nextOutboxDelayMs,
  OUTBOX_MAX_AGE_MS,
  repeatInGroups,
  settleOrphanedPendingOnce,
  storeAndSend,
} from "./outbox";
import { repeatMessages } from "./outbox/repeatMessages";
import { PROFILE_FOR_LATER } from "./profile/ownProfile";
import { withSessionLock } from "./sessions/lock";

/** Other relays let everybody wait until a test ends that. */
const hanging = vi.hoisted(() => [] as (() => void)[]);
vi.mock("@/net/foreignRelays", async (original) => ({
  ...(await original<object>()),
  // Such a request stays open until its entry in `hanging` is called, and then yields null.
  foreignRelayHttp: () => new Promise((resolve) => hanging.push(() => resolve(null))),
}));

let me: Identity;
let ana: Contact;

beforeAll(async () => {
  await vault.unlock("self");
  me = createIdentity();
});
beforeEach(async () => {
  await withDb((db) =>
    db.execute("DELETE FROM outbox; DELETE FROM messages; DELETE FROM contacts"),
  );
  resetMessages();
  ana = await addPeer();
});
// A timer that a flush has armed could otherwise send in the middle of the next test, and a faked
// clock would stay.
afterEach(() => {
  cancelOutboxScheduler();
  goOffline();
  vi.useRealTimers();
});

const bubble = (id: string, fields: Partial<Message> = {}): Message => ({
  id,
  chatId: ana.orvelId,
  direction: "out",
  body: id,
  createdAt: Date.now(),
  deliveryStatus: "pending",
  ...fields,
});
const statusOf = async (id: string) => (await getMessage(id))?.deliveryStatus;

/** Written while the phone was offline. */
async function waiting(id: string, to = ana, fields: object = {}): Promise<void> {
  // A bubble that is there already stays as it is. So a test can first save one with a status, an
  // expiry or a chat of its own and then queue a job for it.
  if (!(await getMessage(id))) await saveMessage(bubble(id, { chatId: to.orvelId }));
  await enqueueOutboxJob({ ...directJob(id, to, `{"text":"${id}"}`), ...fields });
}

// First of all: each flush does it as well, but it happens once after a start.
test("old messages that nothing will send any more fail", async () => {
  // Ten minutes and a millisecond: `old` fails for its age. `before start` is usually much
  // younger, but dates from before this process; `new` is neither, and `queued` has a job.
  const createdAt = Date.now() - 600_001;
  await waiting("queued");
  const beforeStart = bubble("before start", { createdAt: performance.timeOrigin - 1 });
  await saveMessage(beforeStart);
  for (const message of [bubble("old", { createdAt }), bubble("new")]) await saveMessage(message);
  await settleOrphanedPendingOnce();
  expect([await statusOf("old"), await statusOf("before start")]).toEqual(["failed", "failed"]);
  expect([await statusOf("new"), await statusOf("queued")]).toEqual(["pending", "pending"]);

  // Ten milliseconds on, `new` is certainly older than the switch. Going to another slot and back
  // lets the check, which runs once, run again, and now `new` fails as well; its job still
  // protects `queued`.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 10 }); // an upload ends with a switch
  for (const slot of ["other", "self"]) setActiveDbSlot(slot);
  await settleOrphanedPendingOnce();
  expect([await statusOf("new"), await statusOf("queued")]).toEqual(["failed", "pending"]);
});

describe("times", () => {
  // The chance spreads a delay between its base and twice that. The base is 1000 ms at first, 2000
  // after one failure and 150_000 after 40: there, 150_000 × 1.9999 = 299_985. With no failure,
  // 1000 × 1.9999 is rounded to 2000. A negative count or NaN is taken for 0.
  test.each([
    [0, 0, 1000],
    [0, 0.9999, 2000],
    [1, 0, 2000],
    [40, 0, 150_000],
    [40, 0.9999, 299_985],
    [-1, 0, 1000],
    [Number.NaN, 0, 1000],
  ])("after %d failures, at chance %d, the next attempt waits %d ms", (attempts, chance, delay) => {
    expect(nextOutboxDelayMs(attempts, () => chance)).toBe(delay);
  });

  test("a job lives for a day", () => {
    // The limit itself counts as expired: created at 1, the job is exactly OUTBOX_MAX_AGE_MS old;
    // created at 2, it is a millisecond short of that.
    expect(isOutboxJobExpired(1, 1 + OUTBOX_MAX_AGE_MS)).toBe(true);
    expect(isOutboxJobExpired(2, 1 + OUTBOX_MAX_AGE_MS)).toBe(false);
  });
});

describe("a flush", () => {
  test("sends what was written offline, in its order and once, however often it is called", async () => {
    for (const id of ["one", "two", "three"]) await waiting(id);
    const { envelopes } = logInToFakeRelay();
    await Promise.all([flushOutbox(me), flushOutbox(me), flushOutbox(me)]);
    await flushOutbox(me);
    expect(envelopes().map(({ id }) => id)).toEqual(["one", "two", "three"]);
    expect(envelopes()[0]).toMatchObject({ event: "envelope", to: ana.orvelId, init: true });
    expect(await loadOutboxJobs()).toEqual([]);
    expect(await statusOf("three")).toBe("sent");
  });

  test("leaves a message to the direct send that has it in hand", async () => {
    let acknowledge = () => {};
    const { socket, envelopes } = logInToFakeRelay();
    const emit = socket.timeout;
    // An envelope is recorded as usual, but its answer is kept in `acknowledge` until the test
    // gives it. Other events, such as a request for prekeys, go through the original timeout.
    socket.timeout = (limitMs) => ({
      emit: (event, payload, onAnswer) => {
        if (event !== "envelope") return emit(limitMs).emit(event, payload, onAnswer);
        socket.emit(event, payload);
        acknowledge = () => onAnswer(null, { ok: true });
      },
    });
    await saveMessage(bubble("direct"));
    const sending = storeAndSend(directJob("direct", ana, "{}"), me, {});
    await vi.waitFor(() => expect(envelopes()).toHaveLength(1));
    // The message is out but not acknowledged. This flush must neither send it again nor wait for
    // the answer, which comes after it.
    await flushOutbox(me);
    acknowledge();
    expect(await sending).toBe("sent");
    await flushOutbox(me);
    expect(envelopes()).toHaveLength(1);
  });

  test("repeats a message under the same id when the phone died before the job was deleted", async () => {
    const job = directJob("twice", ana, "{}");
    await enqueueOutboxJob(job);
    const { envelopes } = logInToFakeRelay();
    await flushOutbox(me);
    // The same job stored again is what a crash between the acknowledgement and the deletion
    // leaves behind. It has no bubble, and is sent all the same.
    await enqueueOutboxJob(job);
    await flushOutbox(me);
    expect(envelopes().map(({ id }) => id)).toEqual(["twice", "twice"]);
  });

  test("tries again later what the relay refuses, and goes on with other peers", async () => {
    const ben = await addPeer();
    await waiting("refused");
    await waiting("accepted", ben);
    logInToFakeRelay(({ id }) => (id === "refused" ? { ok: false, error: "busy" } : { ok: true }));
    await flushOutbox(me);
    expect(await loadOutboxJobs()).toMatchObject([{ msgId: "refused", attempts: 1 }]);
    expect((await loadOutboxJobs())[0]?.nextAttemptAt).toBeGreaterThan(Date.now());
    expect(await statusOf("refused")).toBe("pending");
    expect(await statusOf("accepted")).toBe("sent");
  });

  test("keeps back a text that was stored while its recipient was being blocked", async () => {
    await useContacts.getState().changeContact(ana.orvelId, () => ({ blocked: true }));
    await waiting("too late");
    const { envelopes } = logInToFakeRelay();
    await flushOutbox(me);
    const sending = storeAndSend(directJob("too late", ana, "{}"), me, {});
    await expect(sending).rejects.toThrow("contact_blocked");
    expect(envelopes()).toEqual([]);
    expect(await statusOf("too late")).toBe("failed");
  });

  test("isn't put off for days by a clock that was ahead of its time", async () => {
    const now = Date.now();
    vi.useFakeTimers({ toFake: ["Date"], now: now + 3 * DAY_MS });
    await waiting("one");
    let isBusy = true;
    const { envelopes } = logInToFakeRelay(() => ({ ok: !isBusy }));
    // The relay refuses, which puts the next attempt some seconds after a time three days ahead.
    // Once the clock is right again, the job must count as due in spite of that date.
    await flushOutbox(me);
    vi.setSystemTime(now);
    isBusy = false;
    await flushOutbox(me);
    expect(envelopes().map(({ id }) => id)).toEqual(["one", "one"]);
    expect(await statusOf("one")).toBe("sent");
  });

  test("waits for no other relay than the own one", async () => {
    const relayOnion = `${"a".repeat(56)}.onion`;
    for (let i = 0; i < 9; i++) await waiting(`far ${i}`, await addPeer({ relayOnion }));
    for (const id of ["one", "two"]) await waiting(id);
    const { envelopes } = logInToFakeRelay(({ id }) => {
      if (id === "one") void enqueueForRetry(me, ana, "{}"); // the timer sends it
      return { ok: true };
    });
    await flushOutbox(me);
    await waiting("three");
    await flushOutbox(me);
    // `one`, `two`, `three` and the text that was queued during the answer to `one`.
    await vi.waitFor(() => expect(envelopes()).toHaveLength(4));

    await vi.waitFor(async () => {
      // Requests may start in several batches, as earlier ones end, so each round of waiting
      // releases those that have come up since. In the end the nine jobs have failed once each,
      // and no others are left.
      for (const end of hanging.splice(0)) end();
      expect((await loadOutboxJobs()).map(({ attempts }) => attempts)).toEqual(Array(9).fill(1));
    });
  });

  test("gives up what no envelope can hold, and goes on with the next", async () => {
    await waiting("endless", ana, { payload: "x".repeat(3_200_000) });
    await waiting("next");
    const { envelopes } = logInToFakeRelay();
    await flushOutbox(me);
    expect(envelopes().map(({ id }) => id)).toEqual(["next"]);
    expect(await statusOf("endless")).toBe("failed");
    expect(await loadOutboxJobs()).toEqual([]);
  });

  test("asks once for the prekeys of someone who has none, not once a message", async () => {
    const nobody = await addPeer({ orvelId: "AAA-AAAA-AAAA" });
    for (const id of ["one", "two", "three"]) await waiting(id, nobody);
    const { socket } = logInToFakeRelay();
    await flushOutbox(me);
    expect(socket.sent).toHaveLength(1);
    const jobs = await loadOutboxJobs();
    // The first job alone counts a failure. The others are put off to the same moment without
    // having been tried, so that the peer's jobs come due together.
    expect(jobs.map(({ attempts }) => attempts)).toEqual([1, 0, 0]);
    expect(new Set(jobs.map(({ nextAttemptAt }) => nextAttemptAt)).size).toBe(1);
  });

  test("drops what was written to a contact that has been removed since", async () => {
    await waiting("unwanted");
    await useContacts.getState().removeContact(ana.orvelId);
    const { socket } = logInToFakeRelay();
    await flushOutbox(me);
    expect(socket.sent).toEqual([]); // nor does it use up the peer's prekeys
    expect(await loadOutboxJobs()).toEqual([]);
  });

  test("ends when another profile takes over in the middle of it", async () => {
    const ben = await addPeer();
    for (const id of ["one", "two"]) await waiting(id);
    await waiting("three", ben);
    const { socket } = logInToFakeRelay(() => {
      // The switch comes while an envelope is being answered. As the list is emptied here,
      // whatever is in it at the end was sent after the switch.
      setActiveDbSlot("other");
      socket.sent.length = 0; // what follows goes over the other profile's connection
      return { ok: true };
    });
    await flushOutbox(me);
    expect(socket.sent).toEqual([]);
    await moveToProfile("self");
    // Just `two` is certain to be left: it can't go before `one`, whichever of the two peers is
    // answered first.
    expect((await loadOutboxJobs()).map(({ msgId }) => msgId)).toContain("two");
  });

  test("lets new messages to a peer go after the old ones", async () => {
    for (const id of ["one", "two", "three"]) await waiting(id);
    let sending: Promise<unknown> | undefined;
    const { envelopes } = logInToFakeRelay(() => {
      // The handler runs for each envelope, but `??=` starts a single send, during the answer to
      // `one`, when `two` and `three` are still queued.
      sending ??= storeAndSend(directJob("new", ana, "{}"), me, {});
      return { ok: true };
    });
    await flushOutbox(me);
    await sending;
    expect(envelopes().map(({ id }) => id)).toEqual(["one", "two", "three", "new"]);
  });

  test("holds back what follows a message that is refused, but not for long", async () => {
    for (const id of ["one", "two", "three"]) await waiting(id);
    // Nine failed attempts are on record, yet three refusals have to follow before the others may
    // pass: failures to reach the relay don't use up the patience with a refused message.
    await withDb((db) => db.execute("UPDATE outbox SET attempts = 9")); // no relay was reached
    const { envelopes } = logInToFakeRelay(({ id }) => ({ ok: id !== "one" }));
    for (const refusals of [1, 2, 3]) {
      await flushOutbox(me);
      // The second flush finds `one` not yet due and must not pass on to `two`.
      await flushOutbox(me);
      expect(envelopes().map(({ id }) => id)).toEqual(Array(refusals).fill("one"));
      await withDb((db) => db.execute("UPDATE outbox SET next_attempt_at = 0"));
    }
    // Three refusals are behind it. With the clock 15 seconds on, `one` is refused a fourth time
    // and the other two go after it all the same; slice(3) leaves out the envelopes of the loop.
    const now = Date.now() + 15_000;
    vi.spyOn(Date, "now").mockReturnValue(now);
    await flushOutbox(me);
    vi.mocked(Date.now).mockRestore();
    expect(
      envelopes()
        .slice(3)
        .map(({ id }) => id),
    ).toEqual(["one", "two", "three"]);
  });

  test("sends old messages before a new one, but none that is refused again holds it up", async () => {
    for (const id of ["one", "two"]) await waiting(id);
    // 0 marks a job that no longer holds back what follows it. It is still tried first, so the
    // order stays right if the relay takes it now.
    await withDb((db) => db.execute("UPDATE outbox SET holds_others = 0 WHERE msg_id = 'one'"));
    const { envelopes } = logInToFakeRelay(({ id }) => ({ ok: id !== "one" }));
    expect(await storeAndSend(directJob("new", ana, "{}"), me, {})).toBe("sent");
    expect(envelopes().map(({ id }) => id)).toEqual(["one", "two", "new"]);
    expect(await loadOutboxJobs()).toMatchObject([{ msgId: "one", attempts: 1 }]);
  });

  test.each([
    ["a text holds up the next one", 10, ["old"]],
    ["what may be too long for the time limit doesn't", 200_001, ["old", "next"]],
  ])("where no answer has come again and again, %s", async (_, length, tried) => {
    await waiting("old", ana, { payload: `{"text":"${"x".repeat(length)}"}` });
    await waiting("next");
    await withDb((db) => db.execute("UPDATE outbox SET holds_others = 0 WHERE msg_id = 'old'"));
    const { envelopes } = logInToFakeRelay(({ id }) => {
      // Throwing stands for an answer that didn't come, unlike `ok: false`. Even with holds_others
      // at 0 a short text then holds up `next`, whereas one of more than 200_000 characters lets
      // it pass.
      if (id === "old") throw new Error("operation has timed out");
      return { ok: true };
    });
    await flushOutbox(me);
    await flushOutbox(me);
    expect(envelopes().map(({ id }) => id)).toEqual(tried);
  });

  test("a text leaves when the relay has the one before, and waits with it when that is refused", async () => {
    let isBusy = true;
    const { envelopes } = logInToFakeRelay(() => ({ ok: !isBusy }));
    const write = (id: string) => storeAndSend(directJob(id, ana, "{}"), me, {});
    const outcomes = await Promise.allSettled(["one", "two", "three"].map(write));
    expect(outcomes.map(({ status }) => status)).toContain("rejected");
    isBusy = false;
    await write("four");
    // A later entry replaces the index of an earlier one: `one, one, two` gives 1 for `one` and 2
    // for `two`. The map keeps the place of the first entry, though, hence the sort by index.
    const accepted = new Map(envelopes().map(({ id }, at) => [id, at])); // at its last attempt
    expect([...accepted].sort(([, a], [, b]) => a - b).map(([id]) => id)).toEqual([
      "one",
      "two",
      "three",
      "four",
    ]);
  });

  test("what a peer may have missed goes out before all that waits, also before a text in hand", async () => {
    await saveMessage(bubble("missed", { deliveryStatus: "sent" }));
    for (const id of ["one", "two"]) await waiting(id);
    const { envelopes } = logInToFakeRelay();
    let flushing = Promise.resolve();
    // Holding the session lock stops the flush at `one`, after it has picked that text but before
    // it can send it. The repeat stored meanwhile must still go first.
    await withSessionLock(ana.orvelId, async () => {
      flushing = flushOutbox(me);
      await pause(100); // now the first text waits for the session
      await repeatMessages(ana, me, 0);
      // A second request before the first is served must not queue `missed` twice.
      await repeatMessages(ana, me, 0);
    });
    await flushing;
    await flushOutbox(me);
    expect(envelopes().map(({ id }) => id)).toEqual(["missed", "one", "two"]);
  });

  test("nor does anything overtake it that is looked for while the repeats are being stored", async () => {
    await saveMessage(bubble("missed", { deliveryStatus: "sent" }));
    await waiting("one");
    const { envelopes } = logInToFakeRelay();
    let flushing = Promise.resolve();
    // The callback runs in the middle of repeatMessages: it starts a flush, and 100 ms later
    // stores its job with the `createdAt` it was given. In that gap a flush could take `one` for
    // the next in line.
    repeatInGroups.register(async (_identity, _peerId, _since, createdAt) => {
      flushing = flushOutbox(me);
      await pause(100);
      await enqueueOutboxJob({ ...directJob("missed in a group", ana, "{}"), createdAt });
    });
    await withSessionLock(ana.orvelId, () => repeatMessages(ana, me, 0));
    // The registration outlasts the test, so an empty callback replaces it.
    repeatInGroups.register(async () => {});
    await flushing;
    await flushOutbox(me);
    expect(
      envelopes()
        .map(({ id }) => id)
        .at(-1),
    ).toBe("one");
  });

  test("what left since then is repeated, however long ago it was written, or left before", async () => {
    const HOUR_MS = 3_600_000;
    const start = Date.now();
    await saveMessage(bubble("late", { createdAt: start - HOUR_MS }));
    await waiting("late");
    const { envelopes } = logInToFakeRelay();
    await flushOutbox(me);
    // The first round asks for what left from now on, just after the text did, though it was
    // written an hour ago. The second asks from two hours after the start, when it has left again.
    // If the time of writing decided, the count would stay at 1; if that of the first sending did,
    // at 2.
    for (const count of [2, 3]) {
      await repeatMessages(ana, me, Date.now());
      vi.useFakeTimers({ toFake: ["Date"], now: start + count * HOUR_MS });
      await flushOutbox(me);
      expect(envelopes()).toHaveLength(count);
    }
  });

  test("a group's bubble is sent when its last job is", async () => {
    const members = [ana, await addPeer(), await addPeer()];
    // The jobs have ids of their own and share this bubble through `bubbleId`. Two accepted out of
    // three leave it pending.
    await saveMessage(bubble("group bubble", { chatId: "group_1" }));
    for (const member of members) {
      const fields = { kind: "group", groupId: "group_1", bubbleId: "group bubble" };
      await waiting(`to ${member.orvelId}`, member, fields);
    }
    let refused = `to ${ana.orvelId}`;
    logInToFakeRelay(({ id }) => ({ ok: id !== refused }));
    await flushOutbox(me);
    expect(await statusOf("group bubble")).toBe("pending");
    refused = "";
    await withDb((db) => db.execute("UPDATE outbox SET next_attempt_at = 0"));
    await flushOutbox(me);
    expect(await statusOf("group bubble")).toBe("sent");
  });

  test("gives a message up after a day, but not the own profile, which may ask for texts", async () => {
    // Exactly the limit, which already counts as too old. The profile job is 40 days older still
    // and leaves all the same, because its payload is PROFILE_FOR_LATER.
    const createdAt = Date.now() - OUTBOX_MAX_AGE_MS;
    await waiting("old", ana, { createdAt });
    const longAgo = createdAt - 40 * DAY_MS;
    await waiting("profile", ana, { createdAt: longAgo, payload: PROFILE_FOR_LATER });
    const { envelopes } = logInToFakeRelay();
    await flushOutbox(me);
    expect(envelopes()).toMatchObject([{ id: "profile" }]);
    expect(await loadOutboxJobs()).toEqual([]);
    expect(await statusOf("old")).toBe("failed");
  });

  test("gives it up also when the peer asks for texts just then: newer ones may have left", async () => {
    await waiting("old", ana, { createdAt: Date.now() - OUTBOX_MAX_AGE_MS });
    await withSessionLock(ana.orvelId, () => repeatMessages(ana, me, Date.now()));
    const { envelopes } = logInToFakeRelay();
    await flushOutbox(me);
    expect(envelopes()).toEqual([]);
    expect(await statusOf("old")).toBe("failed");
  });

  test("keeps back a text that has disappeared meanwhile", async () => {
    await saveMessage(bubble("over", { expiresAt: Date.now() - 1 }));
    for (const id of ["over", "next"]) await waiting(id);
    const { envelopes } = logInToFakeRelay();
    await flushOutbox(me);
    expect(envelopes().map(({ id }) => id)).toEqual(["next"]);
  });

  test("never sends a payload that can't be read", async () => {
    await waiting("spoiled");
    // This text can't be decrypted. Loading turns it into a marker, which must not go out as if it
    // were the message; the job stays, with one failure counted.
    await withDb((db) => db.execute("UPDATE outbox SET payload = 'encv1:x'"));
    const { envelopes } = logInToFakeRelay();
    await flushOutbox(me);
    expect(envelopes()).toEqual([]);
    expect(await loadOutboxJobs()).toMatchObject([{ payload: "[DECRYPTION_ERROR]", attempts: 1 }]);
  });

  test("passes over a peer whose changed key isn't confirmed", async () => {
    await waiting("untrusted");
    await useContacts.getState().setZeroTrust(ana.orvelId, true);
    useContacts.getState().noteDirectoryKey(ana.orvelId, "another key");
    const { envelopes } = logInToFakeRelay();
    await flushOutbox(me);
    expect(envelopes()).toEqual([]);
    // Being passed over isn't a failure: with no attempt counted, the job leaves at the next flush
    // once the key matches again.
    expect(await loadOutboxJobs()).toMatchObject([{ attempts: 0 }]);

    useContacts.getState().noteDirectoryKey(ana.orvelId, ana.publicKeyB64);
    await flushOutbox(me);
    expect(envelopes().map(({ id }) => id)).toEqual(["untrusted"]);
  });

  test("rests in duress mode", async () => {
    await waiting("real");
    const { envelopes } = logInToFakeRelay();
    usePreferences.setState({ duressActive: true });
    await flushOutbox(me);
    // Switched off before the check, so that a failing expectation doesn't leave the mode on for
    // later tests.
    usePreferences.setState({ duressActive: false });
    expect(envelopes()).toEqual([]);
  });
});

test("a message that has to wait but can't be stored fails visibly", async () => {
  await saveMessage(bubble("lost"));
  // Without its table the outbox can't take the job, and nobody is logged in to send it directly.
  // The name goes back afterwards, as later tests need the table.
  await withDb((db) => db.execute("ALTER TABLE outbox RENAME TO broken"));
  const sending = storeAndSend(directJob("lost", ana, "{}"), me, {});
  await expect(sending).rejects.toThrow("message_not_queued");
  await withDb((db) => db.execute("ALTER TABLE broken RENAME TO outbox"));
  expect(await statusOf("lost")).toBe("failed");
});

test("the timer sends what is left, a second later at the earliest", async () => {
  await waiting("later");
  const sent: WireEnvelope[] = [];
  logInToFakeRelay((envelope) => {
    sent.push(envelope);
    return { ok: true };
  });
  const started = Date.now();
  await armOutboxScheduler(me);
  await vi.waitFor(() => expect(sent).toHaveLength(1));
  // Ten milliseconds of slack for timers that fire a little early.
  expect(Date.now() - started).toBeGreaterThanOrEqual(990);
});

test("only a message without a job is shown as failed", async () => {
  await waiting("queued");
  await saveMessage(bubble("gone"));
  await markSendFailedIfNotQueued(ana.orvelId, "queued");
  await markSendFailedIfNotQueued(ana.orvelId, "gone");
  expect([await statusOf("queued"), await statusOf("gone")]).toEqual(["pending", "failed"]);
});

// Last of all: the timer takes its time for a minute.
test("a full disk doesn't have the peer's prekeys fetched each second", async () => {
  await waiting("stuck");
  // Neither a job's next attempt nor a new session can be written now, so the database can't
  // remember that the prekeys were just fetched. The triggers stay, which is why no other test may
  // follow.
  await withDb((db) =>
    db.execute(`
      CREATE TRIGGER full_jobs BEFORE UPDATE ON outbox BEGIN SELECT RAISE(ABORT, 'full'); END;
      CREATE TRIGGER full_sessions BEFORE INSERT ON ratchet_sessions
        BEGIN SELECT RAISE(ABORT, 'full'); END;`),
  );
  const { socket } = logInToFakeRelay();
  await flushOutbox(me);
  // Longer than the second after which the timer may fire at the earliest, so a further fetch
  // would be seen.
  await new Promise((resolve) => setTimeout(resolve, 1200));
  expect(socket.sent.map(({ event }) => event)).toEqual(["prekeys:fetch"]);
});
