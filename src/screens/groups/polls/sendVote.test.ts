/*
 * Checks that a user has one counted vote, whether the earlier vote is still in memory or only in
 * the database.
 */
import { expect, test } from "vitest";
import * as db from "@/db/local";
import { setLoggedIn } from "@/socket/relaySocket";
import { signMetadata } from "@/store/groups/signing";
import { useIdentity } from "@/store/identity";
import { emptyPolls, usePollsStore } from "@/store/polls";
import { introduce, newPerson, startFakeRelay, use } from "../../../../test/people";
import { sendVote } from "./sendVote";

test("who votes before the own earlier vote is read has one vote all the same", async () => {
  startFakeRelay();
  setLoggedIn(false);
  const [own, other] = [await newPerson(), await newPerson()];
  await introduce(own, other);
  await use(own);
  const { identity } = own;
  useIdentity.setState({ identity });
  const members = [identity.orvelId, other.identity.orvelId];
  const group = { id: "group_tea", name: "Tea", members, createdAt: 1 };
  await db.saveGroup({ ...group, ...signMetadata(identity, group) });

  await sendVote(group.id, "poll", 0, 2);
  // Empties the results in memory while the database keeps the vote for option 0. The next vote is
  // then cast before that one is read.
  emptyPolls(); // as a new process
  await sendVote(group.id, "poll", 1, 2);
  expect(await db.loadOutboxJobs()).toHaveLength(1);
  // The vote for option 1 has added no job, and the stored vote for option 0 shows again.
  expect(usePollsStore.getState().results.poll).toEqual({ counts: [1], myVote: 0 });
  await sendVote(group.id, "poll", 0, 2); // takes it back
  await sendVote(group.id, "poll", 1, 2);
  expect(await db.loadOutboxJobs()).toHaveLength(2);
  // Option 0 is back at zero and option 1 has the one vote.
  expect(usePollsStore.getState().results.poll).toEqual({ counts: [0, 1], myVote: 1 });
});
