import { isBetweenTwo, parseGroupPostMarker } from "@/socket/bodyMarkers";
import type { FeedPost } from "@/types/feed";
import { isViewOnce, MARKER_TAGS, type MarkerTag, type OfEachMarker } from "@/types/markers";
import { callKey } from "./callKey";

type Translate = (key: string) => string;

function callLabel(body: string, translate: Translate): string {
  const [, status = "missed", media = "audio"] = body.slice(1, -1).split(":");
  return `${media === "video" ? "📹" : "📞"} ${translate(callKey({ status, media }, false))}`;
}

function joinRequestLabel(body: string, translate: Translate): string {
  const group = body.slice("[join_request:".length, -1).split(":")[1]?.trim();
  return `👥 ${translate("chat.joinRequestPreview")}${group ? ` · ${group}` : ""}`;
}

function fileLabel(body: string, translate: Translate): string {
  const name = body.slice("[file:".length).split(":")[0]?.trim();
  return `📎 ${name || translate("attachSheet.file")}`;
}

function pollLabel(body: string, translate: Translate): string | null {
  if (!body.endsWith("]")) return null;
  const question = body.slice("[poll:".length, -1).split("|")[0]?.trim();
  return `📊 ${question || translate("attachSheet.poll")}`;
}

/** Also where a sender's name stands before the text, as in a group's list. */
function postLabel(body: string): string | null {
  const at = body.indexOf("[post:");
  if (at < 0 || (at > 0 && !body.startsWith(": ", at - 2))) return null;
  const { isPost, text } = parseGroupPostMarker(body.slice(at));
  return isPost ? `📣 ${body.slice(0, at)}${text}` : null;
}

/** More than any line or notification shows. Millions of characters would hold up a list. */
const MAX_LENGTH = 1_000;

/** For a single line, where white space would push the words out. */
export function lineLabel(body: string | null | undefined, translate: Translate): string {
  const words: string[] = [];
  let length = 0;
  for (const [word] of (body ? labelOf(body, translate) : "").matchAll(/\S+/g)) {
    words.push(word);
    length += word.length + 1;
    if (length > MAX_LENGTH) break;
  }
  return words.join(" ").slice(0, MAX_LENGTH);
}

/** What a message says in short. */
export const previewLabel = (body: string | null | undefined, translate: Translate): string =>
  body ? labelOf(body, translate).slice(0, MAX_LENGTH) : "";

export const groupPreviewLabel = (body: string, translate: Translate): string =>
  isBetweenTwo(body) ? body.slice(0, MAX_LENGTH) : previewLabel(body, translate);

/** What `previewLabel` takes for a post of a channel: one without words is named by its kind. */
export function bodyOfPost({ body, media }: Pick<FeedPost, "body" | "media">): string {
  if (body || !media) return body;
  return `[${media.mime === "image/gif" ? "gif" : media.kind}:`;
}

type Label = (body: string, translate: Translate) => string | null;

const named =
  (emoji: string, key: string): Label =>
  (_, translate) =>
    `${emoji} ${translate(key)}`;

/** Null where it is none, and shows as it stands. */
const LABELS: OfEachMarker<Label> = {
  image: named("📷", "attachSheet.image"),
  video: named("🎬", "attachSheet.video"),
  audio: named("🎙", "attachSheet.audio"),
  file: fileLabel,
  multi: named("📎", "attachSheet.attachments"),
  viewonce: named("👁", "attachSheet.viewOnce"),
  gif: () => "🎞 GIF",
  sticker: named("🖼", "attachSheet.sticker"),
  location: named("📍", "attachSheet.location"),
  contact: named("👤", "attachSheet.contact"),
  poll: pollLabel,
  post: postLabel,
  call: callLabel,
  group_invite: named("👥", "chat.groupInviteLabel"),
  join_request: joinRequestLabel,
};

function labelOf(body: string, translate: Translate): string {
  const isIn = (tag: MarkerTag) => body.startsWith(`[${tag}:`);
  const tag = isViewOnce({ body }) ? "viewonce" : MARKER_TAGS.find(isIn);
  return LABELS[tag ?? "post"](body, translate) ?? body;
}
