import { expect, test } from "vitest";
import { loadPolls, saveMessage } from "@/db/local";
import { usePollsStore } from "./polls";

test("a vote for a poll in the wrong group takes it away from none of the right one", async () => {
  const vote = (groupId: string, commitment: string) => {
    const receipt = { senderId: "ben", envelopeId: commitment };
    return usePollsStore.getState().receiveVote("poll", 1, commitment, groupId, receipt);
  };
  expect(await vote("group_wrong", "a")).toBe(true); // the poll itself may still be on its way
  const poll = { id: "poll", chatId: "group_right", body: "", createdAt: 1 };
  await saveMessage({ ...poll, direction: "in" });
  expect(await vote("group_right", "b")).toBe(true);
  expect(await vote("group_wrong", "c")).toBe(false);
  expect(await loadPolls()).toMatchObject([{ groupId: "group_right", votes: [0, 1] }]);
});
