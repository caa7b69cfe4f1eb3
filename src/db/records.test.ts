/*
 * Takes ratchet sessions, scheduled messages, calls and polls through the database and back, and
 * compares what is read with what was saved. Most steps save out of order or change one record
 * among several, so that sorting and filtering show in the result. Rows are spoiled by plain SQL
 * through `withDb`, since the save functions wouldn't write such values.
 */
import { expect, test } from "vitest";
import type { CallRecord } from "@/types/call";
import type { ScheduledMessage } from "@/types/queue";
import {
  deleteContactMessages,
  deleteScheduled,
  getCallHistory,
  incrementScheduledRetry,
  loadAllScheduled,
  loadPendingScheduled,
  loadPolls,
  loadRatchetSession,
  markScheduledFailed,
  markScheduledSent,
  type PollRecord,
  saveCall,
  savePoll,
  saveRatchetSession,
  saveScheduled,
  updatePollVotes,
  withDb,
} from "./local";

test("ratchet sessions: one that can't be opened counts as none", async () => {
  await saveRatchetSession("peer", "old");
  // The second save must replace the first: a peer has one session, and the latest state counts.
  await saveRatchetSession("peer", "new");
  expect(await loadRatchetSession("peer")).toBe("new");
  await withDb((db) => db.run("UPDATE ratchet_sessions SET state_json = 'encv1:x'"));
  expect(await loadRatchetSession("peer")).toBeNull();
  expect(await loadRatchetSession("nobody")).toBeNull();
});

test("scheduled messages leave the queue when they are sent or have failed", async () => {
  const scheduled = (id: string, sendAt: number): ScheduledMessage => ({
    id,
    recipientOrvelId: "peer",
    encryptedPayload: "sealed",
    sendAt,
    createdAt: 1,
    status: "pending",
    retryCount: 0,
  });
  // With a group and a channel it is a post, so it covers the optional columns that the plain
  // messages leave null.
  const post = { ...scheduled("c", 1), channelId: "channel", postMeta: "meta", groupId: "g" };
  for (const one of [scheduled("a", 3), scheduled("b", 2), post]) await saveScheduled(one);
  // Saved with send times 3, 2, 1 and read as 1, 2, 3. `toEqual` overlooks keys that are
  // undefined, which is what null columns turn into.
  expect(await loadPendingScheduled()).toEqual([post, scheduled("b", 2), scheduled("a", 3)]);
  await markScheduledSent("c");
  await markScheduledFailed("b", 3);
  await incrementScheduledRetry("a", 1);
  // A retry changes the count alone, so "a" stays in the queue while "c" and "b" have left it.
  expect(await loadPendingScheduled()).toEqual([{ ...scheduled("a", 3), retryCount: 1 }]);
  await deleteScheduled("c");
  // "c" is deleted, so "b" with send time 2 comes before "a" with 3. The failed row is still
  // there, only no longer pending.
  expect((await loadAllScheduled())[0]).toMatchObject({ id: "b", status: "failed", retryCount: 3 });
});

const call = (id: string, startedAt: number, contactId = "peer"): CallRecord => ({
  id,
  contactId,
  direction: "in",
  media: "video",
  status: "missed",
  startedAt,
  durationS: 0,
});

test("calls and polls read as they were saved, newest first", async () => {
  for (const one of [call("a", 1), call("b", 2)]) await saveCall(one);
  expect(await getCallHistory("peer")).toEqual([call("b", 2), call("a", 1)]);
  // The limit applies after sorting: with one allowed, the later call "b" remains.
  expect(await getCallHistory("peer", 1)).toEqual([call("b", 2)]);

  const poll: PollRecord = {
    id: "p",
    question: "?",
    options: ["a", "b"],
    votes: [0, 0],
    createdAt: 1,
    groupId: "g",
  };
  await savePoll(poll);
  await updatePollVotes("p", [1, 2]);
  // Only the votes may differ from what was saved; options and group must come through the update
  // untouched.
  expect(await loadPolls()).toEqual([{ ...poll, votes: [1, 2] }]);
});

test("with a chat goes what tells of its calls, and of no others", async () => {
  // Both calls start at the same time and differ in id and contact, so only the contact can decide
  // which one goes.
  for (const one of [call("c", 1, "ana"), call("d", 1, "ben")]) await saveCall(one);
  await deleteContactMessages("ana");
  expect(await getCallHistory("ana")).toEqual([]);
  expect(await getCallHistory("ben")).toHaveLength(1);
});
