import { expect, test } from "vitest";
import { placeOf, textPlaceAt } from "./place";

// One unit of the picture is one point of this stage.
const place = placeOf({ width: 800, height: 800 }, { width: 400, height: 600 });

test.each([
  [
    { x: 200, y: 300 },
    { x: 140, y: 188, maxWidth: 252 },
  ],
  [
    { x: 399, y: 300 },
    { x: 272, y: 188, maxWidth: 120 },
  ],
  [
    { x: 1, y: 0 },
    { x: 8, y: -92, maxWidth: 384 },
  ],
])("a text stays on the stage, wherever it is put: %#", (touched, at) => {
  expect(textPlaceAt(place, touched)).toEqual(at);
});
