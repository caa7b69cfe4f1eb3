/*
 * Checks which addresses and size parseGif takes from a result's formats, and that it gives null
 * when one of the addresses is missing or not secure.
 */
import { expect, test } from "vitest";
import { parseGif } from "./search";

const URL = "https://gifs.example/a.gif";
const SMALL = "https://gifs.example/small.gif";
const OPEN = "http://gifs.example/a.gif";

// The first row expects 200 by 200 in spite of its dims, as the size is read from the small
// formats only.
test.each([
  [{ gif: { url: URL, dims: [400, 100] } }, { url: URL, previewUrl: URL, width: 200, height: 200 }],
  [
    { nanogif: { url: SMALL, dims: [90, 60] }, tinygif: { url: URL }, gif: { url: OPEN } },
    { url: URL, previewUrl: SMALL, width: 90, height: 60 },
  ],
  [{ nanogif: { url: OPEN }, tinygif: { url: URL } }, null],
  [{ nanogif: { url: SMALL } }, null],
  [{ tinygif: { url: 7, dims: "wide" } }, null],
  [{}, null],
])("of the formats %j", (media_formats, expected) => {
  expect(parseGif({ id: "1", media_formats })).toEqual(expected && { id: "1", ...expected });
});
