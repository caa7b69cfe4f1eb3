import type { Identity } from "@/crypto/identity";
import { randomUuid } from "@/crypto/uuid";
import { ProfileChangedError } from "@/db/profileWork";
import { zeroTrustBlocks } from "@/store/contacts";
import { useMessages } from "@/store/messages";
import { isDuress, rememberShownData } from "@/store/shownData";
import type { Message } from "@/types/message";
import { captionOf } from "./bodyMarkers";
import { withInlinePictures } from "./media/inlinePictures";
import { discardKeptFiles, withKeptFiles } from "./media/unsentFiles";
import { sendBubble } from "./outbox/retryMessage";
import { asWords } from "./typedText";

/** What the bubble shows: its text, and files on this phone. */
export type MediaDraft = Pick<Message, "type" | "body" | "mediaUri" | "attachments">;

/** Only somebody's own words: a body may also name files, or be a voice note's. */
function withTypedCaption(draft: MediaDraft): MediaDraft {
  const mayHaveOne = draft.type === "image" || draft.attachments;
  return mayHaveOne && captionOf(draft) ? { ...draft, body: asWords(draft.body) } : draft;
}

interface NewMedia {
  identity: Identity;
  /** The contact's Orvel ID, or the group's id. */
  chatId: string;
  draft: MediaDraft;
}

async function showBubble(chatId: string, shown: MediaDraft): Promise<Message> {
  const { append, lifetimeOfNew } = useMessages.getState();
  const message: Message = {
    ...shown,
    id: randomUuid(),
    chatId,
    direction: "out",
    createdAt: Date.now(),
    lifetimeMs: lifetimeOfNew(chatId),
    deliveryStatus: "pending",
  };
  await append(message);
  return message;
}

/**
 * Shows the bubble at once, uploads the files, then sends. Fails with the reason when it won't go
 * out by itself; a bubble that is there by then can be tried again.
 */
export async function sendMedia({ identity, chatId, draft }: NewMedia): Promise<void> {
  if (zeroTrustBlocks(chatId)) throw new Error("zero_trust_blocked");
  const isStillShown = rememberShownData();
  const isDecoy = isDuress();
  const typed = withTypedCaption(draft);
  const shown = isDecoy ? await withInlinePictures(typed) : await withKeptFiles(typed);
  let message: Message;
  try {
    if (!isStillShown()) throw new ProfileChangedError();
    message = await showBubble(chatId, shown);
  } catch (error) {
    discardKeptFiles(shown);
    throw error;
  }
  if (isDecoy) return;
  if (!(await sendBubble(identity, message))) throw new Error("media_missing");
}
