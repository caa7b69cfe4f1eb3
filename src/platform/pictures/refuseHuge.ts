import { PICTURE_MAX_PIXELS, pixelsOfDataUri, pixelsOfFile } from "./pictureSize";

/**
 * Fails for a picture that would fill the memory when it is unfolded. One of a kind that tells no
 * size here was taken by the phone itself.
 */
export async function refuseHuge(uri: string): Promise<void> {
  const pixels = uri.startsWith("file://") ? await pixelsOfFile(uri) : pixelsOfDataUri(uri);
  if (pixels > PICTURE_MAX_PIXELS) throw new Error("picture_too_large");
}
