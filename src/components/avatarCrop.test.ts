/*
 * Checks the arithmetic of the crop with a picture of 4000 by 3000 under a window of 300. The
 * shorter side fills the window, so the scale is 0.1 and the picture lies there as 400 by 300.
 */
import { expect, test } from "vitest";
import { cropLayout, cropSquare, settle, UNTOUCHED } from "./avatarCrop";

const VIEW = 300;
const landscape = cropLayout(VIEW, 4000, 3000);

test("an untouched picture gives the square in its middle", () => {
  expect(cropSquare(landscape, UNTOUCHED)).toEqual({ x: 500, y: 0, width: 3000, height: 3000 });
});

test("a released picture covers the window again", () => {
  const dragged = { zoom: 1, x: 500, y: 500 };
  // At zoom 1 the picture is 100 wider than the window, 50 on each side, and exactly as high; so x
  // stops at 50 and y at 0.
  expect(settle(landscape, dragged)).toEqual({ zoom: 1, x: 50, y: 0 });
  expect(settle(landscape, { zoom: 6, x: 0, y: 0 }).zoom).toBe(4);
  expect(settle(landscape, { zoom: 0.3, x: 0, y: 0 }).zoom).toBe(1);
});

test("the square follows shift and zoom, and stays inside the picture", () => {
  const corner = settle(landscape, { zoom: 2, x: 9999, y: 9999 });
  // At zoom 2 a pixel takes 0.2 units, so the window shows 300 / 0.2 = 1500 pixels. The shift
  // stops at 250 and 150, which brings the square to the corner at 0, 0.
  expect(cropSquare(landscape, corner)).toEqual({ x: 0, y: 0, width: 1500, height: 1500 });
  const opposite = settle(landscape, { zoom: 2, x: -9999, y: -9999 });
  expect(cropSquare(landscape, opposite)).toEqual({ x: 2500, y: 1500, width: 1500, height: 1500 });
});

test("no square reaches out of its picture by a pixel", () => {
  // Widths on both sides of 67 give upright, square and wide pictures, with odd and even sizes for
  // the rounding.
  for (let width = 1; width < 90; width++) {
    const layout = cropLayout(VIEW, width, 67);
    for (const zoom of [1, 1.7, 3.9, 4]) {
      for (const shift of [-9999, -31, 0, 9999]) {
        const square = cropSquare(layout, settle(layout, { zoom, x: shift, y: shift }));
        const label = JSON.stringify({ width, zoom, shift, square });
        expect(Math.min(square.x, square.y), label).toBeGreaterThanOrEqual(0);
        expect(square.x + square.width, label).toBeLessThanOrEqual(width);
        expect(square.y + square.height, label).toBeLessThanOrEqual(67);
      }
    }
  }
});
