import { randomUuid } from "@/crypto/uuid";
import { pollBody } from "@/socket/bodyMarkers";
import { pollIdOf } from "@/socket/groups/pollIds";
import { sendGroupMessage } from "@/socket/groups/send";
import { useIdentity } from "@/store/identity";
import type { Poll } from "./pollText";

/** All members keep the poll under the id of its author's message: their votes name it. */
export async function sendPoll(groupId: string, poll: Poll): Promise<void> {
  const { identity } = useIdentity.getState();
  if (!identity) return;
  const pollId = pollIdOf(identity.orvelId, randomUuid());
  const plaintext = pollBody(poll);
  await sendGroupMessage({
    identity,
    groupId,
    plaintext,
    msgType: "poll",
    pollId,
    bubbleId: pollId,
  });
}
