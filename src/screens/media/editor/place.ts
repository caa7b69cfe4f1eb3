/** Where a picture lies on the stage that shows it. */

export interface Size {
  width: number;
  height: number;
}

/** In points of the stage. */
export interface Frame {
  x: number;
  y: number;
  w: number;
  h: number;
}

/** The picture as large as it fits in whole, in the middle. */
export function getImageDisplayFrame(image: Size, stage: Size): Frame {
  const ratio = image.width / image.height;
  if (ratio > stage.width / stage.height) {
    const h = stage.width / ratio;
    return { x: 0, y: (stage.height - h) / 2, w: stage.width, h };
  }
  const w = stage.height * ratio;
  return { x: (stage.width - w) / 2, y: 0, w, h: stage.height };
}

/**
 * What lies on a picture is kept in units of the picture, which is always so many of them wide. The
 * stage grows and shrinks with the bars around it: a black bar must go on covering what it hides.
 */
export const PICTURE_UNITS = 400;

export interface Place {
  stage: Size;
  frame: Frame;
  /** Points of the stage for each unit of the picture. */
  scale: number;
}

export function placeOf(image: Size, stage: Size): Place {
  const frame = getImageDisplayFrame(image, stage);
  return { stage, frame, scale: frame.w / PICTURE_UNITS };
}

export interface Point {
  x: number;
  y: number;
}

export const toUnits = ({ frame, scale }: Place, { x, y }: Point): Point => ({
  x: (x - frame.x) / scale,
  y: (y - frame.y) / scale,
});
