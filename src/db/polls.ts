import { isNumber, isText, parseList } from "@/utils/json";
import { withDb } from "./core";
import { replaceRow } from "./rows";

/** Only counts are stored, never who voted. */
export interface PollRecord {
  id: string;
  question: string;
  options: string[];
  /** One count for each option. */
  votes: number[];
  createdAt: number;
  groupId: string;
}

type PollRow = {
  id: string;
  question: string;
  options: string;
  votes: string;
  created_at: number;
  group_id: string;
};

export const savePoll = (poll: PollRecord): Promise<void> =>
  withDb((db) =>
    replaceRow(db, "polls", {
      id: poll.id,
      question: poll.question,
      options: JSON.stringify(poll.options),
      votes: JSON.stringify(poll.votes),
      created_at: poll.createdAt,
      group_id: poll.groupId,
    }),
  );

export const loadPolls = (): Promise<PollRecord[]> =>
  withDb(async (db) => {
    const rows = await db.all<PollRow>("SELECT * FROM polls ORDER BY created_at DESC");
    return rows.map((row) => ({
      id: row.id,
      question: row.question,
      options: parseList(row.options, isText) ?? [],
      votes: parseList(row.votes, isNumber) ?? [],
      createdAt: row.created_at,
      groupId: row.group_id,
    }));
  });

export const updatePollVotes = (id: string, votes: readonly number[]): Promise<void> =>
  withDb(async (db) => {
    await db.run("UPDATE polls SET votes = ? WHERE id = ?", [JSON.stringify(votes), id]);
  });
