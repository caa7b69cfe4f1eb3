/*
 * Builds the sentences that a screen reader says for a message, either for its bubble or at the
 * moment it arrives. Both ways join the author, found in the contacts, with the words for the
 * message's kind. A bubble also gets the time of day and may replace its words by a label and a
 * caption. An arrival in a group first loses the name that leads its body.
 */
import { groupPreviewLabel } from "@/notifications/previewLabel";
import { shownText } from "@/screens/groups/chat/sender";
import { captionOf } from "@/socket/bodyMarkers";
import { useContacts } from "@/store/contacts";
import { nameAmong } from "@/store/contacts/namesakes";
import { isGroupId } from "@/store/groups/ids";
import type { Message } from "@/types/message";
import { timeOfDay } from "./dayLabel";
import { bubbleKind } from "./kind";
import { shortText } from "./longText";
import { quotedText } from "./quotedText";
import { secondsOf, spokenLength } from "./voiceNoteLength";

/** What a screen reader says, such as "Anna: Hello, 06:45". */

type Translate = (key: string, options?: { count: number }) => string;

const SHOWN_ID_LENGTH = 8;

/**
 * Texts are shortened, and kinds without a case here are told as in a quote. A contact adds the
 * name on its card, so "[contact:Ben:…]" ends in ": Ben".
 */
function wordsOf(message: Message, translate: Translate): string {
  const bubble = bubbleKind(message);
  if (bubble.kind === "text") return shortText(message.body);
  if (bubble.kind === "contact") return `${quotedText(message, translate)}: ${bubble.name}`;
  if (bubble.kind === "audio") {
    const length = spokenLength(secondsOf(message), translate);
    // The length is empty for a note of 0 seconds, and the filter then keeps a stray comma from
    // being spoken.
    return [quotedText(message, translate), length].filter(Boolean).join(", ");
  }
  return bubble.kind === "location" ? `📍 ${bubble.place.address}` : quotedText(message, translate);
}

/** What is written under a picture or a film. */
function captionIn(message: Message): string {
  // The body of other kinds is no caption: it may be a marker or a file's name.
  const { kind } = bubbleKind(message);
  if (kind === "attachments") return captionOf(message);
  return kind === "image" || kind === "video" ? message.body : "";
}

function authorOf({ senderId, chatId }: Message): string {
  // A message without a sender's id belongs to a direct chat, whose own id is then that of the
  // other person.
  const orvelId = senderId ?? chatId;
  const { contacts, get } = useContacts.getState();
  const name = get(orvelId)?.name ?? orvelId.slice(0, SHOWN_ID_LENGTH);
  // Several members of a group can share a name, so there the contacts are searched for namesakes.
  return isGroupId(chatId) ? nameAmong(contacts, orvelId, name) : name;
}

/** Of a bubble. `label`: what it is, in place of its words. */
export function useSpokenMessage(message: Message, translate: Translate, label?: string): string {
  const isOwn = message.direction === "out";
  // Run as a selector, so a contact who is renamed is spoken of by the new name. It returns a
  // string, which changes only when the name does.
  const name = useContacts(() => (isOwn ? "" : authorOf(message)));
  const author = isOwn ? translate("home.you") : `${name}: `;
  const caption = label === undefined ? "" : shortText(captionIn(message));
  // A label without a caption stands alone. The message's own words are used only where no label
  // was given.
  const words = caption ? `${label}: ${caption}` : (label ?? wordsOf(message, translate));
  return `${author}${words}, ${timeOfDay(message.createdAt)}`;
}

/** Of one that has just come. */
export function spokenArrival(message: Message, translate: Translate): string {
  const isInGroup = isGroupId(message.chatId);
  // Works on a copy, as the stored message has to keep the name in its body.
  const shown = isInGroup ? { ...message, body: shownText(message) } : message;
  const words = wordsOf(shown, translate);
  // A text keeps its group markers in wordsOf, so they are replaced only here: "[post:gp]The doors
  // are open" loses its first part.
  return `${authorOf(message)}: ${isInGroup ? groupPreviewLabel(words, translate) : words}`;
}
