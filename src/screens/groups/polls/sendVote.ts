import { sendGroupVote } from "@/socket/groups/send";
import { useIdentity } from "@/store/identity";
import { storeOwnVote, usePollsStore } from "@/store/polls";

/** A tap on an option: the user's vote, or what takes it back. It counts at once. */
export async function sendVote(
  groupId: string,
  pollId: string,
  optionIndex: number,
  optionCount: number,
): Promise<void> {
  const { identity } = useIdentity.getState();
  if (!identity) return;
  const { castVote, results, hydrate } = usePollsStore.getState();
  const before = results[pollId]?.myVote;
  const cast = castVote(identity.orvelId, pollId, optionIndex, optionCount);
  try {
    if (cast)
      await sendGroupVote({ identity, groupId, pollMessageId: pollId, optionIndex, ...cast });
    else if (before === optionIndex) await storeOwnVote(groupId, pollId, null);
  } catch {
    await hydrate(); // what couldn't be stored doesn't count
  }
}
