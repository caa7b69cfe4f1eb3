import {
  DECRYPTION_ERROR,
  decryptBody,
  getMessage,
  getScheduled,
  ProfileChangedError,
} from "@/db/local";
import type { Message } from "@/types/message";
import type { ScheduledMessage } from "@/types/queue";
import { asSent, useMessages } from "../messages";
import { rememberShownData } from "../shownData";

/** As it stands in its chat once it has left. */
export function bubbleOfText(
  { id, recipientOrvelId }: Pick<ScheduledMessage, "id" | "recipientOrvelId">,
  text: string,
): Message {
  return {
    id,
    chatId: recipientOrvelId,
    direction: "out",
    body: text,
    createdAt: Date.now(),
    type: "direct_msg",
    lifetimeMs: useMessages.getState().lifetimeOfNew(recipientOrvelId),
  };
}

/** For a text that is being cancelled: the other side may have it, and then its author must see it too. */
export async function showIfItMayBeThere(id: string): Promise<void> {
  const isStillShown = rememberShownData();
  const row = await getScheduled(id);
  if (row?.status !== "pending" || !row.isUnanswered || !row.postMeta) return;
  if (await getMessage(id)) return;
  const text = await decryptBody(row.postMeta);
  if (text === DECRYPTION_ERROR) return;
  if (!isStillShown()) throw new ProfileChangedError();
  await useMessages.getState().append(asSent(bubbleOfText(row, text)));
}
