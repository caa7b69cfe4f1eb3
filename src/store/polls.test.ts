/*
 * Runs votes through the polls store and the local database, checking the returned answers, the
 * tallies in memory and the stored records. The tests use different poll ids, and none empties the
 * store itself. The first compares the whole list of stored polls, so no other may be there by
 * then.
 */
import { expect, test } from "vitest";
import { loadPolls, saveMessage } from "@/db/local";
import { closeGroup } from "./groups";
import { storeOwnVote, usePollsStore } from "./polls";

test("a vote for a poll in the wrong group takes it away from none of the right one", async () => {
  const vote = (groupId: string, commitment: string) => {
    const receipt = { senderId: "ben", envelopeId: commitment };
    return usePollsStore.getState().receiveVote("poll", 1, commitment, groupId, receipt);
  };
  expect(await vote("group_wrong", "a")).toBe(true); // the poll itself may still be on its way
  const poll = { id: "poll", chatId: "group_right", body: "", createdAt: 1 };
  await saveMessage({ ...poll, direction: "in" });
  // The message now stands in this group, so the record begun under the other one is replaced by
  // an empty one: option 1 counts 1, not 2.
  expect(await vote("group_right", "b")).toBe(true);
  expect(await vote("group_wrong", "c")).toBe(false);
  expect(await loadPolls()).toMatchObject([{ groupId: "group_right", votes: [0, 1] }]);
});

test("after two quick taps the next one takes the vote back, and sends no second one", async () => {
  const tap = () => usePollsStore.getState().castVote("ann", "quick", 0, 2);
  const nonceHex = tap()?.nonceHex ?? "";
  expect(tap()).toBeNull();
  await storeOwnVote("group_quick", "quick", null); // needs no members, and overtakes the vote
  // Puts the secret back into memory too, which is why the next tap counts as taking back: 1 - 1 =
  // 0.
  await storeOwnVote("group_quick", "quick", { optionIndex: 0, nonceHex });
  expect(usePollsStore.getState().results.quick).toEqual({ counts: [1], myVote: 0 });
  expect(tap()).toBeNull();
  expect(usePollsStore.getState().results.quick).toEqual({ counts: [0, 0] });
});

test("no votes stay behind of a group that is gone", async () => {
  for (const id of ["group_gone", "group_kept"]) {
    await storeOwnVote(id, `poll in ${id}`, { optionIndex: 0, nonceHex: "" });
  }
  await closeGroup("group_gone");
  const left = (await loadPolls()).map(({ groupId }) => groupId);
  // Without this, deleting all polls would pass as well.
  expect(left).toContain("group_kept");
  expect(left).not.toContain("group_gone");
});

test("nobody takes a vote away by sending it again for another option", async () => {
  const vote = (senderId: string, option: number) => {
    const receipt = { senderId, envelopeId: `${senderId} ${option}` };
    return usePollsStore.getState().receiveVote("fair", option, "Ben's", "group_fair", receipt);
  };
  expect(await vote("mallory", 0)).toBe(true);
  expect(await vote("ben", 1)).toBe(true);
  // Sender and commitment together mark a vote as seen, whatever its option or envelope, so
  // Mallory's copy didn't block Ben's first.
  expect(await vote("ben", 0)).toBe(false);
  expect(usePollsStore.getState().results.fair).toMatchObject({ counts: [1, 1] });
});
