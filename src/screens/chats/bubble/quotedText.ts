import { groupPreviewLabel, lineLabel } from "@/notifications/previewLabel";
import { captionOf } from "@/socket/bodyMarkers";
import { isGroupId } from "@/store/groups/ids";
import type { Message } from "@/types/message";
import { bubbleKind } from "./kind";
import { plainLabel } from "./plainLabel";

type Translate = (key: string) => string;

const MAX_LENGTH = 300;

/**
 * What stands for a message that is answered, where its own words can't: they are gone, or there are
 * none, or they are to be seen only once.
 */
export function nameInPlaceOfWords(message: Message, translate: Translate): string | null {
  switch (bubbleKind(message).kind) {
    case "deleted":
      return translate("chat.deletedMessage");
    case "viewOnce":
    case "viewOnceAudio":
      return translate("attachSheet.viewOnce");
    case "audio":
      return translate("attachSheet.audio");
    default:
      return null;
  }
}

export const pictureName = (translate: Translate): string => `📷 ${translate("attachSheet.image")}`;

/** A message that is answered, in short: its words or, where it has none, what it is. */
export function quotedText(message: Message, translate: Translate): string {
  const name = nameInPlaceOfWords(message, translate);
  if (name) return name;
  const { chatId, direction, body } = message;
  // In a group, what others wrote begins with their name.
  const textAt = isGroupId(chatId) && direction === "in" ? body.indexOf(": ") + 1 : 0;
  if (textAt === 0) return wordsOf(message, translate).slice(0, MAX_LENGTH);
  const words = wordsOf({ ...message, body: body.slice(textAt).trimStart() }, translate);
  return `${body.slice(0, textAt)} ${words}`.slice(0, MAX_LENGTH);
}

function wordsOf(message: Message, translate: Translate): string {
  const { chatId, body, attachments } = message;
  switch (bubbleKind(message).kind) {
    case "text":
      return (isGroupId(chatId) ? groupPreviewLabel(body, translate) : body) || "…";
    case "file":
      return body || "…";
    case "image":
      return body || pictureName(translate);
    case "video":
      return body || `📹 ${translate("attachSheet.video")}`;
    case "attachments": {
      const names = attachments?.flatMap(({ fileName }) => plainLabel(fileName) || []).join(", ");
      return captionOf(message) || names || pictureName(translate);
    }
    default:
      return lineLabel(body, translate);
  }
}
