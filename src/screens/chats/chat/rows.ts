import type { Message } from "@/types/message";
import { isSameLocalDay } from "../bubble/dayLabel";

export interface ChatRow {
  message: Message;
  /** What it answers, if that is still there. */
  quoted: Message | undefined;
  /** It is the first of its day. */
  startsDay: boolean;
  /** The first one that came while the chat was closed; there are others above. */
  startsNews: boolean;
}

/** From messages in their order to rows with the newest first, as the list draws them. */
export function rowsOf(
  messages: readonly Message[],
  firstNewId: string | null,
  find: (id: string) => Message | undefined,
): ChatRow[] {
  return messages
    .map((message, index) => {
      const before = messages[index - 1];
      return {
        message,
        quoted: message.replyToId ? find(message.replyToId) : undefined,
        startsDay: !before || !isSameLocalDay(before.createdAt, message.createdAt),
        startsNews: before !== undefined && message.id === firstNewId,
      };
    })
    .reverse();
}
