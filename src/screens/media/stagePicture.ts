/*
 * Lets the user pick one picture and puts a resized copy of it into the staging folder of the
 * given kind. The picked file is discarded afterwards, whether the copy succeeded or not. Failures
 * reach the caller, and tellPickFailure can put them into an alert.
 */
import { themedAlert } from "@/components/themedAlert";
import { randomUuid } from "@/crypto/uuid";
import i18n from "@/i18n";
import { reasonOf } from "@/i18n/reasonOf";
import { discardFiles } from "@/platform/files/discardFiles";
import { pickers } from "@/platform/pickers";
import { withPickingGuard } from "@/platform/pickers/picking";
import { PickerDeniedError } from "@/platform/pickers/types";
import { pictures } from "@/platform/pictures";
import { stagingFolder } from "@/store/scheduledMessages/posts";

const STAGED = { width: 1280, quality: 0.75 };

/** A copy without the original's metadata, which waits to be posted. */
export interface StagedPicture {
  /**
   * The path and both sides belong to the copy, not to the picture that was picked.
   */
  path: string;
  w: number;
  h: number;
  /** Of the original. */
  name: string;
}

/** From the gallery. Null when the user chooses none. */
export async function stagePicture(
  kind: Parameters<typeof stagingFolder>[0],
): Promise<StagedPicture | null> {
  // Outside the try, since there is nothing to discard when picking fails.
  const [picked] = await withPickingGuard(() => pickers.pickPictures(1));
  if (!picked) return null;
  try {
    const to = `${stagingFolder(kind)}post_${randomUuid()}.jpg`;
    const steps = [{ resizeToWidth: STAGED.width }];
    const { uri, width, height } = await pictures.edit(picked.uri, steps, {
      quality: STAGED.quality,
      to,
    });
    // Without a name the last part of the path serves: "cache/a.png" gives "a.png".
    const name = picked.name ?? picked.uri.split("/").at(-1) ?? "";
    return { path: uri, w: width, h: height, name };
  } finally {
    discardFiles([picked.uri]);
  }
}

export function tellPickFailure(error: unknown): void {
  // A denied gallery has its own title and text; other errors are told by their reason.
  if (error instanceof PickerDeniedError) {
    const text = i18n.t("groups.permissionDeniedGallery");
    themedAlert(i18n.t("groups.permissionDeniedTitle"), text);
  } else themedAlert(i18n.t("common.error"), reasonOf(error));
}
