import { create } from "zustand";
import { nacl, sha256 } from "@/crypto/primitives";
import {
  getMessage,
  type JobBatch,
  loadPoll,
  loadPolls,
  type PollRecord,
  type Receipt,
  savePoll,
} from "@/db/local";
import { toHex, utf8 } from "@/utils/encoding";
import { inTurn } from "@/utils/inTurn";
import { locks } from "@/utils/locks";
import { without } from "@/utils/without";
import { isDuress, readToShow } from "./shownData";

export interface PollTally {
  /** One for each option. */
  counts: number[];
  /** The option that the user has chosen. */
  myVote?: number;
}

interface VoteSecret {
  optionIndex: number;
  nonceHex: string;
}

interface PollsData {
  /** By poll id: the id that the poll's message has on its author's phone. */
  results: Record<string, PollTally>;
  /** Votes that have been counted, each with who sent it: anybody can repeat another one's. */
  seenCommitments: ReadonlySet<string>;
  myVoteSecrets: Record<string, VoteSecret>;
}

interface PollsState extends PollsData {
  /** Counts the user's vote, or takes it back. Gives what is to be sent, if anything is. */
  castVote(
    orvelId: string,
    pollId: string,
    optionIndex: number,
    optionCount: number,
  ): { commitment: string; nonceHex: string } | null;
  /** True when it has been counted, and its receipt saved. */
  receiveVote(
    pollId: string,
    optionIndex: number,
    commitment: string,
    groupId: string,
    receipt: Receipt,
  ): Promise<boolean>;
  hydrate(): Promise<void>;
}

const MAX_POLL_OPTIONS = 6;

/** Names one vote, so that it counts once. */
export const computeCommitment = (orvelId: string, pollId: string, nonceHex: string): string =>
  toHex(sha256(utf8(orvelId + pollId + nonceHex)));

const NO_POLLS: PollsData = { results: {}, seenCommitments: new Set(), myVoteSecrets: {} };

function countsWith(counts: readonly number[] = [], length: number, change: [number, number]) {
  const [option, by] = change;
  return Array.from({ length: Math.max(counts.length, length, option + 1) }, (_, i) =>
    Math.max(0, (counts[i] ?? 0) + (i === option ? by : 0)),
  );
}

/** The tallies of the active profile's groups. */
export const usePollsStore = create<PollsState>()((set, get) => ({
  ...NO_POLLS,

  castVote: (orvelId, pollId, optionIndex, optionCount) => {
    const { results, myVoteSecrets, seenCommitments } = get();
    const own = myVoteSecrets[pollId];
    if (own && own.optionIndex !== optionIndex) return null;
    const change: [number, number] = [optionIndex, own ? -1 : 1];
    const counts = countsWith(results[pollId]?.counts, optionCount, change);
    if (own) {
      set({
        results: { ...results, [pollId]: { counts } },
        myVoteSecrets: without(myVoteSecrets, pollId),
      });
      return null;
    }
    const nonceHex = toHex(nacl.randomBytes(16));
    const commitment = computeCommitment(orvelId, pollId, nonceHex);
    set({
      results: { ...results, [pollId]: { counts, myVote: optionIndex } },
      seenCommitments: new Set([...seenCommitments, `${orvelId} ${commitment}`]),
      myVoteSecrets: { ...myVoteSecrets, [pollId]: { optionIndex, nonceHex } },
    });
    return { commitment, nonceHex };
  },

  receiveVote: (pollId, optionIndex, commitment, groupId, receipt) =>
    inTurn(locks.changesIn(groupId), async () => {
      if (optionIndex < 0 || optionIndex >= MAX_POLL_OPTIONS || isDuress()) return false;
      const vote = `${receipt.senderId} ${commitment}`;
      if (get().seenCommitments.has(vote)) return false;
      const poll = await findPoll(pollId, groupId);
      if (!poll) return false;
      const counts = countsWith(poll.votes, 0, [optionIndex, 1]);
      await savePoll({ ...poll, votes: counts }, { receipt });
      set(({ results, seenCommitments }) => ({
        results: { ...results, [pollId]: { ...results[pollId], counts } },
        seenCommitments: new Set([...seenCommitments, vote]),
      }));
      return true;
    }),

  hydrate: async () => {
    if (isDuress()) return; // its votes are nowhere else
    const polls = await readToShow(loadPolls);
    if (!polls) return;
    const own = polls.flatMap(({ id, myVote }) => (myVote ? [[id, myVote] as const] : []));
    set({
      results: Object.fromEntries(
        polls.map(({ id, votes, myVote }) => [id, { counts: votes, myVote: myVote?.optionIndex }]),
      ),
      myVoteSecrets: Object.fromEntries(own),
    });
  },
}));

/**
 * Writes down the vote that `castVote` has counted, with what sends it; null: it was taken back.
 * Votes of others may have come meanwhile. Fails with "has_voted", and sends nothing, where there is one.
 */
export const storeOwnVote = (
  groupId: string,
  pollId: string,
  vote: VoteSecret | null,
  jobs?: JobBatch,
): Promise<void> =>
  inTurn(locks.changesIn(groupId), async () => {
    const stored = (await findPoll(pollId, groupId)) ?? unknownPoll(pollId, groupId);
    const { myVote: before, votes } = stored;
    // It wasn't read yet when the user chose: the others would count both.
    if (vote && before) throw new Error("has_voted");
    const withoutOld = before ? countsWith(votes, 0, [before.optionIndex, -1]) : votes;
    const counts = vote ? countsWith(withoutOld, 0, [vote.optionIndex, 1]) : withoutOld;
    await savePoll({ ...stored, votes: counts, myVote: vote ?? undefined }, { jobs });
    usePollsStore.setState(({ results, myVoteSecrets }) => ({
      results: { ...results, [pollId]: { counts, myVote: vote?.optionIndex } },
      myVoteSecrets: vote ? { ...myVoteSecrets, [pollId]: vote } : without(myVoteSecrets, pollId),
    }));
  });

export const emptyPolls = (): void => usePollsStore.setState(NO_POLLS);

/**
 * Null for a poll of another group. Where its message stands decides: somebody in both groups may have
 * sent a vote for it to the wrong one first.
 */
async function findPoll(id: string, groupId: string): Promise<PollRecord | null> {
  const stored = await loadPoll(id);
  if (stored?.groupId === groupId) return stored;
  const isElsewhere = stored && (await getMessage(id))?.chatId !== groupId;
  return isElsewhere ? null : unknownPoll(id, groupId);
}

/** Votes can come before the poll itself. */
const unknownPoll = (id: string, groupId: string): PollRecord => ({
  id,
  question: "",
  options: [],
  votes: [],
  createdAt: Date.now(),
  groupId,
});
