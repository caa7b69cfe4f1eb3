import { groupPreviewLabel } from "@/notifications/previewLabel";
import { kindLine } from "@/screens/chats/list/previewLine";
import type { MessagePreview } from "@/types/message";

const SHOWN_NAME_LENGTH = 8;

/**
 * Received messages begin with the name that their sender had. `senderName`: the present one.
 * `hasNamesake`: the reader knows somebody else by it.
 */
export function groupPreviewLine(
  preview: MessagePreview | undefined,
  senderName: string | undefined,
  hasNamesake: boolean,
  translate: (key: string) => string,
): string {
  if (!preview) return translate("groups.noMessagesPreview");
  const { body, direction, senderId, deleted } = preview;
  if (deleted) return "";
  const labelOf = (text: string) =>
    groupPreviewLabel(text, translate) || kindLine(preview, translate);
  const nameEnd = direction === "in" ? body.indexOf(": ") : -1;
  if (nameEnd < 0) return labelOf(body);
  const name = (senderName || body.slice(0, nameEnd)).slice(0, SHOWN_NAME_LENGTH);
  const sender = hasNamesake ? `${name} (${senderId})` : name;
  return `${sender}: ${labelOf(body.slice(nameEnd + 2))}`;
}
