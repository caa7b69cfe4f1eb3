/*
 * Queues jobs in the outbox table and checks in what order they are due, how payloads are shared
 * and where new jobs are placed. The tests share one database and build on each other: job "1" of
 * the first is still there later, where it is counted, made unreadable and then replaced. So their
 * order matters, and what a test leaves behind can change the result of a later one.
 */
import { expect, onTestFinished, test } from "vitest";
import { setFault } from "@/platform/faults";
import type { NewJob } from "@/types/queue";
import {
  countOutboxJobsForBubble,
  deleteOutboxJob,
  enqueueOutboxBatch,
  enqueueOutboxJob,
  loadDueOutboxJobs,
  loadJobPayload,
  loadOutboxJobs,
  markOutboxAttemptFailed,
  nextOutboxDueAt,
  restartJobsTo,
  saveMessage,
  withDb,
} from "./local";

/**
 * The id is also the date, so "1" is older than "2" in whatever order they are queued.
 */
const job = (jobId: string, bubbleId?: string) => ({
  jobId,
  msgId: `message ${jobId}`,
  recipientOrvelId: "peer",
  recipientPubkeyB64: "key",
  payload: `{"text":"${jobId}"}`,
  kind: "direct" as const,
  createdAt: Number(jobId),
  bubbleId,
});

test("jobs wait for their time, and start over when they are queued again", async () => {
  expect(await nextOutboxDueAt()).toBeNull();
  await enqueueOutboxJob(job("2"));
  await enqueueOutboxJob(job("1"));
  expect(await nextOutboxDueAt()).toBe(0);
  const fresh = {
    ...job("1"),
    attempts: 0,
    nextAttemptAt: 0,
    groupId: null,
    bubbleId: "message 1",
    isRepeat: false,
    holdsOthers: true,
  };
  expect((await loadDueOutboxJobs(0))[0]).toEqual(fresh);

  const dueAt = async (now: number) => (await loadDueOutboxJobs(now)).map(({ jobId }) => jobId);
  await markOutboxAttemptFailed("2", 100);
  expect(await dueAt(99)).toEqual(["1"]);
  await enqueueOutboxJob(job("2"));
  await markOutboxAttemptFailed("1", 200_000);
  // "2" is due, and older jobs for its peer that hold others come along, so "1" is given although
  // it is put off to 200,000. That is below the limit of 600,000 past `now`, beyond which a job is
  // due anyway.
  expect(await dueAt(1)).toEqual(["1", "2"]); // not overtaken by a newer one
  await markOutboxAttemptFailed("1", 200_000, false);
  expect(await dueAt(1)).toEqual(["2"]);
  await enqueueOutboxJob(job("1"));
  await markOutboxAttemptFailed("1", 100);
  const failed = { attempts: 1, nextAttemptAt: 100, failingSince: expect.any(Number) };
  expect((await loadDueOutboxJobs(100))[0]).toEqual({ ...fresh, ...failed });
  await enqueueOutboxJob(job("1"));
  expect((await loadOutboxJobs())[0]).toEqual(fresh);
});

test("jobs of one batch share its payload, and keep their own", async () => {
  const [sharing, other] = [{ ...job("10"), payload: "" }, job("11")];
  const countPayloads = () => withDb((db) => db.first("SELECT count(*) AS n FROM outbox_payloads"));
  await enqueueOutboxBatch({ payloadId: "10", payload: "for all", jobs: [sharing, other] });
  expect(await loadJobPayload(sharing)).toBe("for all");
  expect(await loadJobPayload(other)).toBe(other.payload);
  for (const { jobId } of [sharing, other]) await deleteOutboxJob(jobId);
  await enqueueOutboxBatch({ payloadId: "11", payload: "for nobody", jobs: [other] });
  // Zero needs both: the first payload is gone with the jobs that used it, and the second was
  // never written, because `other` has a payload of its own.
  expect(await countPayloads()).toEqual({ n: 0 });
  await deleteOutboxJob(other.jobId);
});

test("a text to 200 members is stored in as many calls as one to two", async () => {
  let calls = 0;
  // No fault is raised: the hook counts the call and lets it through.
  setFault("sqlite.run", async (work) => {
    calls += 1;
    return work();
  });
  onTestFinished(() => setFault("sqlite.run", null));
  const callsFor = async (members: number): Promise<number> => {
    const jobs = Array.from({ length: members }, (_, i) => ({
      ...job(`${i}`, `to ${members}`),
      jobId: `${i} of ${members}`,
      recipientOrvelId: `member ${i}`,
      payload: "",
    }));
    const message = { id: `to ${members}`, chatId: "group", body: "hello", createdAt: 1 };
    const batch = { payloadId: message.id, payload: "hello", jobs };
    calls = 0;
    await saveMessage({ ...message, direction: "out" }, batch);
    // Read before the cleanup below, whose own statement must not count.
    const stored = calls;
    expect(await countOutboxJobsForBubble(message.id)).toBe(members);
    await withDb((db) => db.run("DELETE FROM outbox WHERE bubble_id = ?", [message.id]));
    return stored;
  };
  expect(await callsFor(199)).toBe(await callsFor(2));
  await callsFor(3_000); // more than one statement takes
});

test("the jobs of a bubble are counted", async () => {
  for (const id of ["3", "4", "5"]) await enqueueOutboxJob(job(id, "bubble"));
  await deleteOutboxJob("4");
  expect(await countOutboxJobsForBubble("bubble")).toBe(2);
  // Job "1" of the first test was queued without a bubble, so it belongs to the message of its own
  // id.
  expect(await countOutboxJobsForBubble("message 1")).toBe(1);
});

test("a payload that can't be opened is told apart", async () => {
  await withDb((db) => db.run("UPDATE outbox SET payload = 'encv1:x' WHERE job_id = '1'"));
  expect((await loadOutboxJobs())[0]?.payload).toBe("[DECRYPTION_ERROR]");
});

test("a new job comes after those that begin anew while it is being made", async () => {
  const made = (msgId: string): NewJob => ({ ...job(msgId), msgId, createdAt: undefined });
  const message = { id: "1", chatId: "peer", direction: "out" as const, body: "1", createdAt: 1 };
  await saveMessage({ ...message, deliveryStatus: "pending" }, made("1"));
  // It has no date yet and gets one only in `enqueueOutboxJob`, so it falls behind the job that
  // `restartJobsTo` begins anew in between. A date taken here would put it in front.
  const second = made("2");
  await new Promise((resolve) => setTimeout(resolve, 5));
  await restartJobsTo("peer", 0);
  await enqueueOutboxJob(second);
  const waiting = (await loadOutboxJobs()).map(({ msgId }) => msgId);
  expect(waiting.filter((id) => ["1", "2"].includes(id))).toEqual(["1", "2"]);
});

test("a new job leaves after those of the same peer that a clock ahead has dated", async () => {
  const made = (msgId: string, createdAt?: number, recipientOrvelId = "late"): NewJob => ({
    ...job(msgId),
    ...{ msgId, createdAt, recipientOrvelId },
  });
  const ahead = Date.now() + 3_600_000;
  await enqueueOutboxJob(made("11", ahead));
  // "12" and "13" take over the date of "11", an hour ahead, as they go to the same peer. "14"
  // goes to another and gets the present time, and "15" brings a date of its own, which is kept.
  await enqueueOutboxJob(made("12"));
  await enqueueOutboxJob(made("13"));
  await enqueueOutboxJob(made("14", undefined, "other"));
  await enqueueOutboxJob(made("15", Date.now())); // to leave before all of them
  const waiting = (await loadOutboxJobs()).map(({ msgId }) => msgId);
  expect(waiting.slice(-5)).toEqual(["14", "15", "11", "12", "13"]);
});
