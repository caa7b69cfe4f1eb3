import { themedAlert } from "@/components/themedAlert";
import { MAX_FILE_BYTES } from "@/crypto/media/sealedFiles";
import { files } from "@/platform/files";
import { discardFiles } from "@/platform/files/discardFiles";
import { pickers } from "@/platform/pickers";
import { withPickingGuard } from "@/platform/pickers/picking";
import type { PickedFile } from "@/platform/pickers/types";
import { stripVideoMetadata } from "@/platform/videoTrim";
import { translate } from "@/runtime/services";
import { rememberShownData } from "@/store/shownData";
import { withoutNotes } from "@/utils/pictureNotes";

const HEAD_BYTES = 12;

/** By its content: a name or type may be missing, or wrong. */
async function kindOf({ uri, mimeType = "" }: PickedFile): Promise<"picture" | "film" | null> {
  if (mimeType.startsWith("video/")) return "film";
  if (mimeType.startsWith("image/")) return "picture";
  if (mimeType.startsWith("audio/")) return null;
  const head = String.fromCharCode(...(await files.readBytes(uri, 0, HEAD_BYTES)));
  if (
    /^(\xff\xd8\xff|\x89PNG|GIF8|RIFF....WEBP|II\*\0|MM\0\*|....ftyp(hei|hev|mif|avi))/s.test(head)
  ) {
    return "picture";
  }
  return /^(....ftyp(?!M4A)|.E\xdf\xa3|RIFF....AVI )/s.test(head) ? "film" : null;
}

/** In its place. Null when it can't be done. */
async function cleaned(picked: PickedFile): Promise<PickedFile | null> {
  const { uri, name } = picked;
  const kind = await kindOf(picked);
  if (kind === null) return picked;
  if (kind === "film") {
    const copy = await stripVideoMetadata(uri);
    discardFiles([uri]);
    const mp4 = { mimeType: "video/mp4", name: name?.replace(/(\.\w{1,5})?$/, ".mp4") };
    return { ...picked, ...mp4, uri: copy, size: (await files.info(copy)).size };
  }
  const bytes = withoutNotes(await files.readBytes(uri));
  if (!bytes) return null;
  await files.writeBytes(uri, bytes);
  return { ...picked, size: bytes.length };
}

const mayKeepNotes = (names: readonly string[]): Promise<boolean> =>
  new Promise((resolve) => {
    const message = translate("attachSheet.keepsNotes", { names: names.join(", ") });
    themedAlert(translate("attachSheet.keepsNotesTitle"), message, [
      { text: translate("common.cancel"), style: "cancel", onPress: () => resolve(false) },
      { text: translate("attachSheet.useAnyway"), onPress: () => resolve(true) },
    ]);
  });

/**
 * Any files, as they are; fails when one of them is too large to be sent. Photos and films no longer
 * tell where and with what they were taken; those that can't be cleaned are named first. Empty when the
 * user wants none.
 */
export async function pickFiles(): Promise<PickedFile[]> {
  const isStillShown = rememberShownData();
  const picked = await withPickingGuard(() => pickers.pickDocuments(MAX_FILE_BYTES));
  const ready: PickedFile[] = [];
  const unclean: string[] = [];
  for (const file of picked) {
    const clean = await cleaned(file).catch(() => null);
    ready.push(clean ?? file);
    if (!clean) unclean.push(file.name || translate("multiPreview.file"));
  }
  const isWanted = unclean.length === 0 || (isStillShown() && (await mayKeepNotes(unclean)));
  if (isWanted && isStillShown()) return ready;
  discardFiles(ready.map(({ uri }) => uri));
  return [];
}
