import { groupPreviewLabel } from "@/notifications/previewLabel";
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
  const { body, direction, senderId } = preview;
  const nameEnd = direction === "in" ? body.indexOf(": ") : -1;
  if (nameEnd < 0) return groupPreviewLabel(body, translate);
  const name = (senderName || body.slice(0, nameEnd)).slice(0, SHOWN_NAME_LENGTH);
  const sender = hasNamesake ? `${name} (${senderId})` : name;
  return `${sender}: ${groupPreviewLabel(body.slice(nameEnd + 2), translate)}`;
}
