const MIN_ZOOM = 1;
const MAX_ZOOM = 4;

/** A picture as it lies under the square crop window of side `view`, in layout units. */
export interface CropLayout {
  view: number;
  /** In pixels. */
  width: number;
  height: number;
  /** Layout units to a pixel at zoom 1, where the shorter side just fills the window. */
  scale: number;
}

export interface CropTransform {
  zoom: number;
  x: number;
  y: number;
}

export const UNTOUCHED: CropTransform = { zoom: 1, x: 0, y: 0 };

export function cropLayout(view: number, width: number, height: number): CropLayout {
  const w = width > 0 ? width : 1;
  const h = height > 0 ? height : 1;
  return { view, width: w, height: h, scale: view / Math.min(w, h) };
}

function within(value: number, least: number, most: number): number {
  "worklet";
  return Math.min(Math.max(value, least), most);
}

/** The nearest transform at which the picture covers the whole window. */
export function settle(layout: CropLayout, { zoom, x, y }: CropTransform): CropTransform {
  "worklet";
  const settled = within(zoom, MIN_ZOOM, MAX_ZOOM);
  const spare = (pixels: number) =>
    Math.max(0, (pixels * layout.scale * settled - layout.view) / 2);
  const spareX = spare(layout.width);
  const spareY = spare(layout.height);
  return { zoom: settled, x: within(x, -spareX, spareX), y: within(y, -spareY, spareY) };
}

/** The square of the picture that shows in the window, in whole pixels and inside the picture. */
export function cropSquare(layout: CropLayout, { zoom, x, y }: CropTransform) {
  const unitsPerPixel = layout.scale * zoom;
  const wanted = layout.view / unitsPerPixel;
  const side = Math.round(Math.max(1, Math.min(wanted, layout.width, layout.height)));
  const start = (pixels: number, shift: number) =>
    within(
      Math.round(pixels / 2 + (-layout.view / 2 - shift) / unitsPerPixel),
      0,
      pixels - side, // after the rounding: of two halves rounded up, one would lie outside
    );
  return { x: start(layout.width, x), y: start(layout.height, y), width: side, height: side };
}
