/*
 * Holds the shape of a post in the editor and the pure functions around it. `newDraft` starts an
 * empty one and `draftOf` rebuilds one from a stored post, while `optionsOf` goes the other way,
 * to what the store takes. The rest decides whether a draft can be saved and tidies file names and
 * links.
 */
import type { GroupPostOptions } from "@/store/scheduledMessages";
import type { ScheduledMessage } from "@/types/queue";
import { withoutGuard } from "@/utils/textGuard";
import type { Poll } from "../polls/pollText";
import type { TimeChip } from "./postTimes";

/** A post that is being written. */

interface Attachment {
  path: string;
  name: string;
}

export interface PostDraft {
  /** Of the scheduled post that it replaces. */
  editingId?: string;
  text: string;
  image: Attachment | null;
  file: Attachment | null;
  poll: Poll | null;
  link: string | null;
  /**
   * `customAt` counts only while this is "custom".
   */
  chip: TimeChip;
  /** Epoch ms. */
  customAt: number | null;
  pinned: boolean;
  notify: boolean;
  replies: boolean;
  repeatWeekly: boolean;
}

/**
 * Starts on "tomorrow", which needs no `customAt`, so any content is enough to make it ready.
 */
export const newDraft = (text = ""): PostDraft => ({
  text,
  image: null,
  file: null,
  poll: null,
  link: null,
  chip: "tomorrow",
  customAt: null,
  pinned: false,
  notify: true,
  replies: true,
  repeatWeekly: false,
});

/**
 * Text of nothing but spaces is no content.
 */
export const hasContent = ({ text, image, file, poll, link }: PostDraft): boolean =>
  Boolean(text.trim() || image || file || poll || link);

export const isReady = (draft: PostDraft): boolean =>
  hasContent(draft) && (draft.chip !== "custom" || draft.customAt !== null);

/**
 * `asGroup` comes separately because it isn't part of the draft. An attachment that is null leaves
 * its keys out altogether, where `draftOf` reads the absence as null again.
 */
export function optionsOf(draft: PostDraft, asGroup: boolean): GroupPostOptions {
  const { image, file, poll, link, pinned, notify, replies, repeatWeekly } = draft;
  return {
    asGroup,
    pinned,
    notify,
    replies,
    repeatWeekly,
    ...(image && { imagePath: image.path, imageName: image.name }),
    ...(file && { filePath: file.path, fileName: file.name }),
    ...(poll && { poll }),
    ...(link && { linkUrl: link }),
  };
}

export interface OpenedPost {
  text: string;
  options: GroupPostOptions;
}

/** To go on with a post that waits already. */
export function draftOf(
  { id, sendAt, status }: Pick<ScheduledMessage, "id" | "sendAt" | "status">,
  { text, options }: OpenedPost,
): PostDraft {
  const { imagePath, imageName, filePath, fileName, poll, linkUrl } = options;
  const { pinned, notify, replies, repeatWeekly } = options;
  // Nobody may have chosen the time of a draft. One that has passed would send it at once.
  const isTimeOver = status === "draft" && sendAt <= Date.now();
  // A draft due a minute ago opens as "tomorrow" with no own time; a pending or failed post with
  // the same time opens as "custom" and keeps it. `asGroup` isn't carried over, so whoever opens
  // the post has to pass it on.
  return {
    editingId: id,
    text: withoutGuard(text),
    image: imagePath ? { path: imagePath, name: imageName || "imagen.jpg" } : null,
    file: filePath ? { path: filePath, name: fileName || "archivo" } : null,
    poll: poll ?? null,
    link: linkUrl ?? null,
    chip: isTimeOver ? "tomorrow" : "custom",
    customAt: isTimeOver ? null : sendAt,
    pinned,
    notify,
    replies,
    repeatWeekly,
  };
}

/**
 * Cuts to `max - 3` characters plus one for the ellipsis, so at 22 a longer name ends up with 20.
 */
export const shortName = (name: string, max = 22): string =>
  name.length > max ? `${name.slice(0, max - 3)}…` : name;

/** For the copy of a chosen file. */
export function extensionOf(name: string): string {
  // What follows the last dot, in lower case: "archive.tar.gz" gives "gz". A name without a dot
  // gives nothing and falls to "bin" below.
  const extension = name.includes(".") ? (name.split(".").at(-1) ?? "").toLowerCase() : "";
  // The result becomes part of a path, so anything but one to eight plain letters or digits is
  // replaced.
  return /^[a-z0-9]{1,8}$/.test(extension) ? extension : "bin";
}

/** What was typed as a link; null when it is none. */
export function acceptLink(typed: string): string | null {
  const text = typed.trim();
  const url = text && !/^https?:\/\//i.test(text) ? `https://${text}` : text;
  return /^https?:\/\/[^\s/]+\.\S+$/i.test(url) ? url : null;
}
