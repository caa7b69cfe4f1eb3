import { isNumber, isText, parseList } from "@/utils/json";
import { inTransaction } from "./connection/transaction";
import { withDb } from "./core";
import { type JobBatch, writeOutboxBatch } from "./outbox";
import { replaceRow } from "./rows";
import { type Receipt, writeReceipt } from "./sessions/receivedSessions";

/** Of the others only counts are stored, never who voted. */
export interface PollRecord {
  id: string;
  /** Empty where only votes have come so far. */
  question: string;
  options: string[];
  /** One count for each option. */
  votes: number[];
  createdAt: number;
  groupId: string;
  /** The user's own vote. */
  myVote?: { optionIndex: number; nonceHex: string };
}

type PollRow = {
  id: string;
  question: string;
  options: string;
  votes: string;
  created_at: number;
  group_id: string;
  my_vote: number | null;
  my_nonce: string | null;
};

interface VoteOnItsWay {
  /** What sends the user's vote. */
  jobs?: JobBatch;
  /** Of somebody else's, which would count again when it came again. */
  receipt?: Receipt;
}

/** Together with what the vote came or goes with: all of it or nothing. */
export const savePoll = (poll: PollRecord, { jobs, receipt }: VoteOnItsWay = {}): Promise<void> =>
  withDb((db) =>
    inTransaction(db, async () => {
      await replaceRow(db, "polls", {
        id: poll.id,
        question: poll.question,
        options: JSON.stringify(poll.options),
        votes: JSON.stringify(poll.votes),
        created_at: poll.createdAt,
        group_id: poll.groupId,
        my_vote: poll.myVote?.optionIndex ?? null,
        my_nonce: poll.myVote?.nonceHex ?? null,
      });
      if (jobs) await writeOutboxBatch(db, jobs);
      if (receipt) await writeReceipt(db, receipt);
    }),
  );

const toPoll = (row: PollRow): PollRecord => ({
  id: row.id,
  question: row.question,
  options: parseList(row.options, isText) ?? [],
  votes: parseList(row.votes, isNumber) ?? [],
  createdAt: row.created_at,
  groupId: row.group_id,
  ...(row.my_vote !== null &&
    row.my_nonce !== null && {
      myVote: { optionIndex: row.my_vote, nonceHex: row.my_nonce },
    }),
});

export const loadPolls = (): Promise<PollRecord[]> =>
  withDb(async (db) =>
    (await db.all<PollRow>("SELECT * FROM polls ORDER BY created_at DESC")).map(toPoll),
  );

export const loadPoll = (id: string): Promise<PollRecord | null> =>
  withDb(async (db) => {
    const row = await db.first<PollRow>("SELECT * FROM polls WHERE id = ?", [id]);
    return row && toPoll(row);
  });

export const updatePollVotes = (id: string, votes: readonly number[]): Promise<void> =>
  withDb(async (db) => {
    await db.run("UPDATE polls SET votes = ? WHERE id = ?", [JSON.stringify(votes), id]);
  });

/** With its group. */
export const deletePollsOf = (groupId: string): Promise<void> =>
  withDb(async (db) => {
    await db.run("DELETE FROM polls WHERE group_id = ?", [groupId]);
  });
