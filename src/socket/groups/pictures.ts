import { files } from "@/platform/files";
import { isGroupIcon } from "@/store/groups/icons";
import { fromB64, toB64 } from "@/utils/encoding";
import { PERSON_MAX_PIXELS, pixelsOfDataUri } from "@/utils/pictureSize";

const dataOf = (dataUri: string): string => dataUri.slice(dataUri.indexOf(",") + 1);

/** Keeps the picture that a member has sent. Nothing where it can't be written, or is none. */
export async function saveGroupAvatarToFile(
  groupId: string,
  image: string,
): Promise<string | undefined> {
  if (isGroupIcon(image)) return image;
  if (!image.startsWith("data:image/") || pixelsOfDataUri(image) > PERSON_MAX_PIXELS) return;
  const kept = `${files.documentDirectory}avatars/group_${groupId}_${Date.now()}.jpg`;
  try {
    await files.writeBytes(kept, fromB64(dataOf(image)));
    return kept;
  } catch {}
}

/** Of two that were chosen at the same moment the one that sorts last holds, on every phone. */
export async function holdsOver(image: string, stored: string | undefined): Promise<boolean> {
  if (!stored) return true;
  if (isGroupIcon(stored) || isGroupIcon(image)) return image > stored;
  try {
    return dataOf(image) > toB64(await files.readBytes(stored));
  } catch {
    return true;
  }
}
