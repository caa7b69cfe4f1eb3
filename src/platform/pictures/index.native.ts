import { type Action, FlipType, manipulateAsync, SaveFormat } from "expo-image-manipulator";
import { Image } from "react-native";
import { files } from "../files";
import { refuseHuge } from "./refuseHuge";
import type { Picture, PictureStep, Pictures } from "./types";

function toAction(step: PictureStep): Action {
  if ("crop" in step) {
    const { x, y, width, height } = step.crop;
    return { crop: { originX: x, originY: y, width, height } };
  }
  if ("resizeToWidth" in step) return { resize: { width: step.resizeToWidth } };
  if ("rotate" in step) return { rotate: step.rotate };
  return { flip: FlipType.Horizontal };
}

async function moveTo(picture: Picture, to: string): Promise<Picture> {
  await files.remove(to);
  await files.move(picture.uri, to);
  return { ...picture, uri: to };
}

export const pictures: Pictures = {
  async size(uri) {
    await refuseHuge(uri);
    return Image.getSize(uri);
  },
  async edit(uri, steps, { quality, to }) {
    await refuseHuge(uri);
    const saveOptions = { compress: quality, format: SaveFormat.JPEG };
    const saved = await manipulateAsync(uri, steps.map(toAction), saveOptions);
    return to ? moveTo(saved, to) : saved;
  },
};
