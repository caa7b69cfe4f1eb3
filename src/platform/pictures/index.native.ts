/*
 * Measures and edits pictures on a phone, with JPEG as the result of an edit. Both methods call
 * `refuseHuge` before they do anything else with the picture. A transparent picture is edited as a
 * PNG and then drawn on white; any other goes straight through the editor, which is also the way
 * out when the first path fails.
 */
import { type Action, FlipType, manipulateAsync, SaveFormat } from "expo-image-manipulator";
import { Image } from "react-native";
import { files } from "../files";
import { drawOnWhite } from "./onWhite";
import { sidesOfFile } from "./pictureSize";
import { refuseHuge } from "./refuseHuge";
import { tellsTransparency } from "./transparency";
import type { Picture, PictureStep, Pictures } from "./types";

function toAction(step: PictureStep): Action {
  if ("crop" in step) {
    const { x, y, width, height } = step.crop;
    return { crop: { originX: x, originY: y, width, height } };
  }
  if ("resizeToWidth" in step) return { resize: { width: step.resizeToWidth } };
  if ("rotate" in step) return { rotate: step.rotate };
  // A step with none of the three keys mirrors the picture left to right.
  return { flip: FlipType.Horizontal };
}

async function moveTo(picture: Picture, to: string): Promise<Picture> {
  // Makes room where an earlier picture may lie. The new one must not lie there itself, or it
  // would be deleted before the move.
  await files.remove(to);
  await files.move(picture.uri, to);
  return { ...picture, uri: to };
}

const JPEG_START = 0xff;
const PROBE_WIDTH = 64;

/** Whether something can be seen through it. A WebP file of Android says so, a PNG may do in vain. */
async function isTransparent(uri: string): Promise<boolean> {
  // JPEG knows no transparency, so one byte spares a photo the probe.
  if (uri.startsWith("file://") && (await files.readBytes(uri, 0, 1))[0] === JPEG_START)
    return false;
  const asWebp = { compress: 0.5, format: SaveFormat.WEBP };
  const probe = await manipulateAsync(uri, [{ resize: { width: PROBE_WIDTH } }], asWebp);
  // The answer lies in the file's head; the probe's pixels don't matter, so 64 of them in width
  // are enough.
  const head = await files.readBytes(probe.uri, 0, 32);
  await files.remove(probe.uri);
  return tellsTransparency(head);
}

/** Null for one that isn't transparent. */
async function editTransparent(
  uri: string,
  actions: Action[],
  quality: number,
): Promise<Picture | null> {
  if (!(await isTransparent(uri))) return null;
  // PNG carries the transparency through the steps, so that white can be laid under it afterwards.
  const edited = await manipulateAsync(uri, actions, { format: SaveFormat.PNG });
  const to = `${edited.uri}.jpg`;
  try {
    await drawOnWhite({ ...edited, quality, to });
  } finally {
    // The PNG is only a step on the way and goes even when the drawing fails.
    await files.remove(edited.uri);
  }
  return { ...edited, uri: to };
}

export const pictures: Pictures = {
  async size(uri) {
    await refuseHuge(uri);
    // React Native tells the size in which it would draw the picture: never more than 2048 a side.
    return (uri.startsWith("file://") && (await sidesOfFile(uri))) || Image.getSize(uri);
  },
  async edit(uri, steps, { quality, to }) {
    await refuseHuge(uri);
    const actions = steps.map(toAction);
    const saveOptions = { compress: quality, format: SaveFormat.JPEG };
    // A failure on the transparent path counts like a picture that isn't transparent: both give
    // null, and the plain edit follows.
    const saved =
      (await editTransparent(uri, actions, quality).catch(() => null)) ??
      (await manipulateAsync(uri, actions, saveOptions));
    return to ? moveTo(saved, to) : saved;
  },
};
