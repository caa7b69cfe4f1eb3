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

/** Of the stage, in units of the picture. */
export const rightEdgeOf = (place: Place): number =>
  toUnits(place, { x: place.stage.width, y: 0 }).x;

const LEAST_TEXT_WIDTH = 120;
const TEXT_MARGIN = 8;

/**
 * A text that begins a little left of a finger, and has the room up to the right edge of the stage:
 * nobody could move it afterwards.
 */
export function textPlaceAt(place: Place, touched: Point): Point & { maxWidth: number } {
  const last = place.stage.width - TEXT_MARGIN;
  const left = Math.max(TEXT_MARGIN, Math.min(touched.x - 60, last - LEAST_TEXT_WIDTH));
  const at = toUnits(place, { x: left, y: Math.max(TEXT_MARGIN, touched.y - 12) });
  return { ...at, maxWidth: (last - left) / place.scale };
}
