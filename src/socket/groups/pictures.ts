import { files } from "@/platform/files";
import { toDataUri } from "@/platform/files/avatarData";
import { PERSON_MAX_PIXELS, pixelsOfDataUri } from "@/platform/pictures/pictureSize";
import { isGroupIcon } from "@/store/groups/icons";
import { countsOf, type Newer, newerOf } from "@/store/groups/roster";
import type { Group } from "@/types/group";
import { fromB64 } from "@/utils/encoding";
import type { GroupClaim } from "./payload";

const dataOf = (dataUri: string): string => dataUri.slice(dataUri.indexOf(",") + 1);

/** Keeps the picture that a member has sent. Nothing where it can't be written, or is none. */
export async function saveGroupAvatarToFile(
  groupId: string,
  image: string,
): Promise<string | undefined> {
  if (isGroupIcon(image)) return image;
  if (!image.startsWith("data:image/") || pixelsOfDataUri(image) > PERSON_MAX_PIXELS) {
    return undefined;
  }
  const kept = `${files.documentDirectory}avatars/group_${groupId}_${Date.now()}.jpg`;
  try {
    await files.writeBytes(kept, fromB64(dataOf(image)));
    return kept;
  } catch {
    return undefined;
  }
}

/**
 * Whether the picture that a member has holds over the one that is here. Null where the message doesn't
 * bring it, as most texts don't: then nothing changes until the list does.
 */
export async function comparePictures(
  stored: Group,
  claim: GroupClaim,
  senderId: string,
): Promise<Newer | null> {
  const { avatarImage, hasPicture, infoCounts } = claim;
  if (!avatarImage && hasPicture) return null;
  const counts = countsOf(stored);
  const here = await toDataUri(stored.avatarImage);
  return newerOf(
    { value: here && dataOf(here), count: counts.picture },
    { value: avatarImage && dataOf(avatarImage), count: infoCounts.picture },
    senderId === stored.adminId ? undefined : counts.info,
  );
}
