import type { Frame, Size } from "./place";

export type CropTarget = "topLeft" | "topRight" | "bottomLeft" | "bottomRight" | "box";

const INSET = 10;
/** Of the picture's side, so that of a narrow one there is more than a line. */
const INSET_MAX_SHARE = 0.1;
const MIN_SIDE = 50;

const within = (value: number, least: number, most: number): number =>
  Math.max(least, Math.min(most, value));

export function firstCropBox({ x, y, w, h }: Frame): Frame {
  const dx = Math.min(INSET, w * INSET_MAX_SHARE);
  const dy = Math.min(INSET, h * INSET_MAX_SHARE);
  return { x: x + dx, y: y + dy, w: w - 2 * dx, h: h - 2 * dy };
}

/** The box after a finger has moved so far. `frame` is the picture's. */
export function dragCropBox(
  target: CropTarget,
  start: Frame,
  dx: number,
  dy: number,
  frame: Frame,
): Frame {
  if (target === "box") {
    return {
      ...start,
      x: within(start.x + dx, frame.x, frame.x + frame.w - start.w),
      y: within(start.y + dy, frame.y, frame.y + frame.h - start.h),
    };
  }
  const box = { ...start };
  if (target === "topLeft" || target === "bottomLeft") {
    box.x = Math.max(frame.x, Math.min(start.x + start.w - MIN_SIDE, start.x + dx));
    box.w = start.w - (box.x - start.x);
  } else box.w = Math.max(MIN_SIDE, Math.min(frame.x + frame.w - start.x, start.w + dx));
  if (target === "topLeft" || target === "topRight") {
    box.y = Math.max(frame.y, Math.min(start.y + start.h - MIN_SIDE, start.y + dy));
    box.h = start.h - (box.y - start.y);
  } else box.h = Math.max(MIN_SIDE, Math.min(frame.y + frame.h - start.y, start.h + dy));
  return box;
}

/** The part of the picture that the box encloses, in its pixels. */
export function cropPixels(box: Frame, frame: Frame, image: Size) {
  const scale = image.width / frame.w;
  const x = Math.max(0, Math.round((box.x - frame.x) * scale));
  const y = Math.max(0, Math.round((box.y - frame.y) * scale));
  return {
    x,
    y,
    width: Math.min(image.width - x, Math.round(box.w * scale)),
    height: Math.min(image.height - y, Math.round(box.h * scale)),
  };
}

/** The same box on a picture that has moved with its stage. */
export function moveCropBox(box: Frame, from: Frame, to: Frame): Frame {
  const scale = to.w / from.w;
  return {
    x: to.x + (box.x - from.x) * scale,
    y: to.y + (box.y - from.y) * scale,
    w: box.w * scale,
    h: box.h * scale,
  };
}
