import type { Message } from "@/types/message";
import { bubbleKind } from "./kind";

type Translate = (key: string) => string;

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
