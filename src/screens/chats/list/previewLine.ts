import { callKey } from "@/notifications/callKey";
import { lineLabel } from "@/notifications/previewLabel";
import { asWords } from "@/socket/typedText";
import type { MessagePreview } from "@/types/message";
import { bubbleKind } from "../bubble/kind";

type Translate = (key: string) => string;

/** For a message whose body says nothing. */
const BY_TYPE: Record<string, { icon: string; key: string }> = {
  image: { icon: "📷", key: "attachSheet.image" },
  video: { icon: "🎬", key: "attachSheet.video" }, // as in notifications
  audio: { icon: "🎙", key: "attachSheet.audio" },
  file: { icon: "📎", key: "attachSheet.file" },
};

export function kindLine({ type }: Pick<MessagePreview, "type">, translate: Translate): string {
  const kind = BY_TYPE[type ?? ""];
  return kind ? `${kind.icon} ${translate(kind.key)}` : "...";
}

/** A message in one line. */
export function messageLine(message: MessagePreview, translate: Translate): string {
  const { body, type, direction } = message;
  const kind = bubbleKind(message);
  if (direction === "out" && kind.kind === "call") {
    return `${kind.media === "video" ? "📹" : "📞"} ${translate(callKey(kind, true))}`;
  }
  const words = type === "file" ? asWords(body) : body; // its name is up to whoever has sent it
  return lineLabel(words, translate) || kindLine(message, translate);
}

/** What a row says of the newest message of its chat. */
export function previewLine(preview: MessagePreview | undefined, translate: Translate): string {
  if (!preview) return translate("home.noMessages");
  if (preview.deleted) return translate("chat.deletedMessage");
  const label = messageLine(preview, translate);
  return preview.direction === "out" ? translate("home.you") + label : label;
}
