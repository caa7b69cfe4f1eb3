/*
 * Checks the geometry of cropping with plain numbers: fitting a picture on a stage, insetting the
 * first box, dragging it within its limits, and turning it into pixels. The cases share one
 * landscape photo on an upright stage.
 */
import { expect, test } from "vitest";
import { type CropTarget, cropPixels, dragCropBox, firstCropBox, moveCropBox } from "./cropBox";
import { getImageDisplayFrame } from "./place";

const STAGE = { width: 400, height: 600 };
const PHOTO = { width: 4000, height: 3000 };
const frame = getImageDisplayFrame(PHOTO, STAGE);
/**
 * The frame is 400 by 300 at y 150, so the box starts at x 10, y 160 and is 380 by 280.
 */
const first = firstCropBox(frame);

test("a picture lies in the middle, as large as it fits", () => {
  expect(frame).toEqual({ x: 0, y: 150, w: 400, h: 300 });
  expect(getImageDisplayFrame({ width: 300, height: 900 }, STAGE)).toEqual({
    x: 100,
    y: 0,
    w: 200,
    h: 600,
  });
  expect(getImageDisplayFrame({ width: 800, height: 1200 }, STAGE)).toMatchObject({ x: 0, y: 0 });
});

// A corner stops 50 short of the opposite side: `topLeft` gets no further than x 10 + 380 - 50 =
// 340. The whole box keeps its size, so its x ends at 400 - 380 = 20.
test.each<[CropTarget, number, number, object]>([
  ["topLeft", 999, 999, { x: 340, y: 390, w: 50, h: 50 }],
  ["topLeft", -999, -999, { x: 0, y: 150, w: 390, h: 290 }],
  ["topRight", 999, 20, { x: 10, y: 180, w: 390, h: 260 }],
  ["bottomLeft", 30, -999, { x: 40, y: 160, w: 350, h: 50 }],
  ["bottomRight", 999, 999, { x: 10, y: 160, w: 390, h: 290 }],
  ["box", 999, -999, { x: 20, y: 150, w: 380, h: 280 }],
])("the %s, dragged by %i and %i, stays on the picture", (target, dx, dy, box) => {
  expect(dragCropBox(target, first, dx, dy, frame)).toEqual(box);
});

// The picture is only 20 points high, so the inset there is a tenth, 2, instead of 10.
test("the first box leaves the most of a very wide picture", () => {
  const wide = getImageDisplayFrame({ width: 4000, height: 200 }, STAGE);
  expect(firstCropBox(wide)).toEqual({ x: 10, y: wide.y + 2, w: 380, h: 16 });
});

test("the same pixels are cut out, wherever the picture lies by then", () => {
  expect(cropPixels(frame, frame, PHOTO)).toEqual({ x: 0, y: 0, ...PHOTO });
  const pixels = { x: 100, y: 100, width: 3800, height: 2800 };
  expect(cropPixels(first, frame, PHOTO)).toEqual(pixels);
  // Here the photo is 200 wide, so the box's inset shrinks to 5 points, at 20 pixels each: 100
  // again.
  const smaller = getImageDisplayFrame(PHOTO, { width: 400, height: 150 });
  expect(cropPixels(moveCropBox(first, frame, smaller), smaller, PHOTO)).toEqual(pixels);
});
