import { slotItem } from "@/db/local";
import { files } from "@/platform/files";
import { toAbsoluteMediaUri, toRelativeMediaPath } from "@/utils/mediaPaths";
import { ss } from "@/utils/secureStore";
import { DEFAULT_AVATAR_COLOR, type OwnProfile } from "./state";

/** What a slot's secure-store items say about its profile. */

const publishedItem = (slot: string): string => `orvel.published.${slot}`;

export const markPublished = (slot: string): Promise<void> => ss.set(publishedItem(slot), "1");

/** The relay doesn't know the identity that the slot has by now. */
export const forgetPublished = (slot: string): Promise<void> => ss.delete(publishedItem(slot));

export const defaultName = (orvelId: string): string => orvelId.toLowerCase().replaceAll("-", "");

async function readPhoto(slot: string): Promise<string | null> {
  const item = slotItem(slot, "avatarImage");
  const stored = await ss.get(item);
  if (!stored) return null;
  const relative = toRelativeMediaPath(stored);
  if (relative !== stored) void ss.set(item, relative).catch(() => {});
  return toAbsoluteMediaUri(stored);
}

export async function readProfile(
  slot: string,
  orvelId: string,
): Promise<OwnProfile & { isPublished: boolean }> {
  const [displayName, avatarColor, avatarImage, profileStatus, published] = await Promise.all([
    ss.get(slotItem(slot, "displayName")),
    ss.get(slotItem(slot, "avatarColor")),
    readPhoto(slot),
    ss.get(slotItem(slot, "profileStatus")),
    ss.get(publishedItem(slot)),
  ]);
  return {
    displayName: displayName ?? defaultName(orvelId),
    avatarColor: avatarColor ?? DEFAULT_AVATAR_COLOR,
    avatarImage,
    profileStatus: profileStatus ?? "",
    isPublished: published !== null,
  };
}

export async function saveLook(
  slot: string,
  displayName: string,
  avatarColor: string,
): Promise<void> {
  await ss.set(slotItem(slot, "displayName"), displayName);
  await ss.set(slotItem(slot, "avatarColor"), avatarColor);
}

export const savePhoto = (slot: string, avatarImage: string | null): Promise<void> =>
  avatarImage
    ? ss.set(slotItem(slot, "avatarImage"), toRelativeMediaPath(avatarImage))
    : ss.delete(slotItem(slot, "avatarImage"));

export const saveStatus = (slot: string, profileStatus: string): Promise<void> =>
  ss.set(slotItem(slot, "profileStatus"), profileStatus);

/** A new identity takes nothing over from the one that the slot had before. */
export async function saveFreshProfile(
  slot: string,
  displayName: string,
  avatarColor = DEFAULT_AVATAR_COLOR,
): Promise<void> {
  await saveLook(slot, displayName, avatarColor);
  await Promise.all([
    savePhoto(slot, null),
    ss.delete(slotItem(slot, "profileStatus")),
    ss.delete(publishedItem(slot)),
  ]);
}

const extensionOf = (uri: string): string =>
  /\.([a-z0-9]{1,4})$/.exec(uri.toLowerCase())?.[1] ?? "jpg";

const photoFolder = (): string => `${files.documentDirectory}avatars/`;
const startOf = (slot: string): string => `${slot}_avatar.`;

/**
 * Copies a picked photo to the slot's own place. Where that fails, the photo stays where it is. Each
 * has a name of its own: what has been drawn under an address stays in memory.
 */
export async function keepPhoto(slot: string, photo: string): Promise<string> {
  if (!/^(file|content):\/\//.test(photo)) return photo;
  const start = photoFolder() + startOf(slot);
  if (photo.startsWith(start)) return photo;
  const kept = `${start}${Date.now()}.${extensionOf(photo)}`;
  try {
    await files.copy(photo, kept);
    return kept;
  } catch {
    return photo;
  }
}

/** Once another photo has been stored. */
export async function forgetPhotosBefore(slot: string, photo: string | null): Promise<void> {
  const names = await files.list(photoFolder());
  const old = names.filter(
    (name) => name.startsWith(startOf(slot)) && !photo?.endsWith(`/${name}`),
  );
  await Promise.allSettled(old.map((name) => files.remove(photoFolder() + name)));
}
