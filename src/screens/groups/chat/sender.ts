import { parseGroupPostMarker } from "@/socket/bodyMarkers";
import { asWords } from "@/socket/typedText";
import { resolveRole } from "@/store/groups/roles";
import type { ThemePalette } from "@/theme";
import type { Group } from "@/types/group";
import type { Message } from "@/types/message";

/** Who wrote a message of a group, and what of its stored text is theirs. */

const COLORS = [
  "#5bf2b9",
  "#06b6d4",
  "#a78bfa",
  "#f59e0b",
  "#ec4899",
  "#3b82f6",
  "#10b981",
  "#8b5cf6",
] as const;

/** The same person always has the same colour. */
export function colorFromId(text: string): string {
  let hash = 0; // grows beyond 32 bits, and only its shifted part is cut
  for (let i = 0; i < text.length; i++) hash = text.charCodeAt(i) + (hash << 5) - hash;
  return COLORS[Math.abs(hash) % COLORS.length] ?? COLORS[0];
}

const ON_LIGHT: Readonly<Record<string, string>> = {
  "#5bf2b9": "#0f766e",
  "#06b6d4": "#04768a",
  "#a78bfa": "#725faa",
  "#f59e0b": "#956007",
  "#ec4899": "#ba3979",
  "#3b82f6": "#2f68c5",
  "#10b981": "#0b7a55",
  "#8b5cf6": "#7950d6",
};

/** Of a name that is to be read. */
export const inkFromId = (text: string, { dark }: Pick<ThemePalette, "dark">): string => {
  const color = colorFromId(text);
  return dark ? color : (ON_LIGHT[color] ?? color);
};

export interface Sender {
  name: string;
  /** What its colour comes from. */
  id: string;
  badge: "ADMIN" | "mod" | null;
}

/** Earlier versions stored an own announcement as it had left, with its picture or the key of its file. */
const SENT_MEDIA = /^\[image:data:[^\]]*\]|^\[file:([^\]]*?):blob:[^\]]*\]$/;

/** A message's text as it was written: received ones are stored behind their sender's name. */
export function writtenText({ direction, body, deleted }: Message): string {
  if (deleted) return body;
  if (direction === "out") return body.replace(SENT_MEDIA, (_, fileName = "") => fileName);
  const nameEnd = body.indexOf(": ");
  return nameEnd < 0 ? body : body.slice(nameEnd + 2);
}

/** The same as people see it: an announcement without its marker. */
export function shownText(message: Message): string {
  const { isPost, text } = parseGroupPostMarker(writtenText(message));
  return isPost ? asWords(text) : text;
}

/** Null for the user's own messages. */
export function senderOf(
  message: Message,
  group: Group,
  nameOf: (orvelId: string) => string | undefined,
): Sender | null {
  const { direction, senderId, body } = message;
  if (direction === "out") return null;
  if (!senderId) {
    const [name = ""] = body.split(": ", 1);
    return name === body ? null : { name, id: name, badge: null };
  }
  const role = resolveRole(group, senderId);
  return {
    name: nameOf(senderId) || senderId.slice(0, 8),
    id: senderId,
    badge: role === "owner" ? "ADMIN" : role === "mod" ? "mod" : null,
  };
}

/** Whether a post counts as one: plain members can't announce anything. */
export const mayAnnounce = ({ direction, senderId }: Message, group: Group): boolean =>
  direction === "out" || (senderId != null && resolveRole(group, senderId) !== "member");
