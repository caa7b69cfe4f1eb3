import { groupPreviewLabel } from "@/notifications/previewLabel";
import type { MessagePreview } from "@/types/message";

const SHOWN_NAME_LENGTH = 8;

/** Received messages begin with their sender's name. */
export function groupPreviewLine(
  preview: MessagePreview | undefined,
  translate: (key: string) => string,
): string {
  if (!preview) return translate("groups.noMessagesPreview");
  const { body, direction } = preview;
  const nameEnd = direction === "in" ? body.indexOf(": ") : -1;
  if (nameEnd < 0) return groupPreviewLabel(body, translate);
  const name = body.slice(0, Math.min(nameEnd, SHOWN_NAME_LENGTH));
  return `${name}: ${groupPreviewLabel(body.slice(nameEnd + 2), translate)}`;
}
