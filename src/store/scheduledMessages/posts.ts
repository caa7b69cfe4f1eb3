/*
 * Turns the options of a scheduled post into the encrypted postMeta of its row and back, and
 * decides who may schedule one. Paths are relative while stored and absolute once opened. The
 * staging folder's name is also how stagedFilesOf tells a post's own copies from other files, so
 * both must use the same names. What it finds can be passed to deleteStagedFiles.
 */
import { DECRYPTION_ERROR, decryptBody, encryptBody } from "@/db/local";
import { files } from "@/platform/files";
import type { Group } from "@/types/group";
import type { ScheduledMessage } from "@/types/queue";
import { parseRecord } from "@/utils/json";
import { toAbsoluteMediaUri, toRelativeMediaPath } from "@/utils/mediaPaths";
import { isDuress } from "../shownData";

/** What goes with the text of a scheduled post, who may write one, and the files it waits with. */

export interface GroupPostOptions {
  /** Shown as written by the group. */
  asGroup: boolean;
  pinned: boolean;
  notify: boolean;
  replies: boolean;
  repeatWeekly: boolean;
  imagePath?: string;
  /** Only the user sees it. */
  imageName?: string;
  filePath?: string;
  fileName?: string;
  linkUrl?: string;
  poll?: { question: string; options: string[] };
}

export interface ChannelPostMedia {
  path: string;
  kind: string;
  mime?: string;
  w?: number;
  h?: number;
  durationMs?: number;
}

export interface ChannelPostOptions {
  media?: ChannelPostMedia;
}

/**
 * Also fills the gaps when stored options lack a field or can't be read.
 */
export const DEFAULT_POST_OPTIONS: GroupPostOptions = {
  asGroup: true,
  pinned: false,
  notify: true,
  replies: true,
  repeatWeekly: false,
};

/** Null for what is missing or can't be read. */
async function openOptions(postMeta: string | undefined): Promise<Record<string, unknown> | null> {
  // Missing options get the same marker as a failed decryption, so that one check covers both.
  const text = postMeta ? await decryptBody(postMeta) : DECRYPTION_ERROR;
  return text === DECRYPTION_ERROR ? null : parseRecord(text);
}

/**
 * Undefined and empty paths pass through unchanged, here and in relative.
 */
const absolute = (path: string | undefined): string | undefined => path && toAbsoluteMediaUri(path);
const relative = (path: string | undefined): string | undefined =>
  path && toRelativeMediaPath(path);

export async function decryptPostOptions(postMeta?: string): Promise<GroupPostOptions> {
  // Stored fields win over the defaults. Spreading null adds nothing, so unreadable options give
  // the plain defaults and don't fail.
  const options: GroupPostOptions = { ...DEFAULT_POST_OPTIONS, ...(await openOptions(postMeta)) };
  const { imagePath, filePath } = options;
  return { ...options, imagePath: absolute(imagePath), filePath: absolute(filePath) };
}

export const sealPostOptions = (options: GroupPostOptions): Promise<string> => {
  const { imagePath, filePath } = options;
  const stored = { ...options, imagePath: relative(imagePath), filePath: relative(filePath) };
  return encryptBody(JSON.stringify(stored));
};

export async function decryptChannelPostOptions(postMeta?: string): Promise<ChannelPostOptions> {
  // Options that can't be read look the same as a post without media.
  const { media }: ChannelPostOptions = (await openOptions(postMeta)) ?? {};
  return media ? { media: { ...media, path: toAbsoluteMediaUri(media.path) } } : {};
}

export const sealChannelPostOptions = (media: ChannelPostMedia): Promise<string> =>
  encryptBody(JSON.stringify({ media: { ...media, path: toRelativeMediaPath(media.path) } }));

export function canScheduleGroupPost(
  group: Pick<Group, "adminId" | "admins" | "moderators"> | null | undefined,
  ownId: string | null | undefined,
): boolean {
  if (!group || !ownId) return false;
  const { adminId, admins = [], moderators = [] } = group;
  // The admin, the other admins and the moderators may post. With adminId "a", moderators ["m"]
  // and no admins list, "a" and "m" may, and "x" may not.
  return [adminId, ...admins, ...moderators].includes(ownId);
}

/** What counts of a channel that the user follows. */
interface PostableChannel {
  /** "open" lets everyone post. */
  channelType: string;
  owned?: boolean;
}

/**
 * Needs an identity in either case. A channel that isn't open takes posts from its owner alone.
 */
export const canScheduleChannelPost = (
  channel: PostableChannel | null | undefined,
  hasIdentity: boolean,
): boolean => hasIdentity && Boolean(channel && (channel.channelType === "open" || channel.owned));

/** For the copies of what is posted later. No database knows of the decoy's. */
export const stagingFolder = (kind: "scheduledposts" | "channelposts"): string =>
  `${isDuress() ? files.cacheDirectory : files.documentDirectory}${kind}/`;

/** The copies that only this post has. */
export async function stagedFilesOf({
  groupId,
  channelId,
  postMeta,
}: ScheduledMessage): Promise<string[]> {
  // Drops missing paths and those outside the folder: ".../scheduledposts/a.jpg" stays, while
  // ".../pictures/b.jpg" is not the post's to delete.
  const isIn =
    (folder: string) =>
    (path: string | undefined): path is string =>
      path?.includes(folder) ?? false;
  if (channelId) {
    const { media } = await decryptChannelPostOptions(postMeta);
    return [media?.path].filter(isIn("channelposts/"));
  }
  // The postMeta of a text to a contact holds the text itself, not options, so it must not be
  // opened as such.
  if (!groupId) return [];
  const { imagePath, filePath } = await decryptPostOptions(postMeta);
  return [imagePath, filePath].filter(isIn("scheduledposts/"));
}

export async function deleteStagedFiles(paths: readonly string[]): Promise<void> {
  // A copy that can't be removed doesn't keep the others from being tried, and the caller isn't
  // told.
  await Promise.allSettled(paths.map((path) => files.remove(path)));
}
