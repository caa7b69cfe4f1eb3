/*
 * Pins the hue and the cells that identiconCells derives from a seed, so that a change in its
 * arithmetic or in the order of its draws shows up here.
 */
import { expect, test } from "vitest";
import { identiconCells } from "./identiconCells";

/**
 * Turns the rows into strings, "#" for a filled cell, so that the expected picture can be read as
 * a picture and a failure shows which cell differs.
 */
const drawn = (seed: string) =>
  identiconCells(seed).rows.map((row) => row.map((filled) => (filled ? "#" : ".")).join(""));

test("a seed gives the same picture on every phone", () => {
  // The hue is the seed's hash modulo 360: "abc" hashes to 440920331, which leaves 251.
  expect(identiconCells("abc").hue).toBe(251);
  // Each string reads the same from both ends, because columns 0 and 1 are copied to 4 and 3. The
  // cells are drawn column by column from the top, 15 draws in all; drawing row by row would give
  // another picture from the same hash.
  expect(drawn("abc")).toEqual([".....", "#####", ".###.", "#...#", "....."]);
  expect(identiconCells("").hue).toBe(2166136261 % 360);
});
