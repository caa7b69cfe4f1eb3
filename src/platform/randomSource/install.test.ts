/*
 * Checks that the installed function fills exactly the given view, returns that same array, and
 * leaves a source that is already there alone.
 */
import { expect, test } from "vitest";
import { installRandomValues } from "./install";

const install = (scope: { crypto?: Partial<Crypto> }) => {
  installRandomValues(scope, (bytes) => bytes.fill(7));
  return scope.crypto?.getRandomValues;
};

test("random values fill what the array shows of its memory, and nothing beside it", () => {
  const memory = new Uint16Array(10);
  // Eight of ten elements, 16 bytes from offset 2.
  const array = memory.subarray(1, 9);
  expect(install({})?.(array)).toBe(array);
  expect([...memory]).toEqual([0, ...Array(8).fill(0x0707), 0]);
});

test("a platform's own source stays", () => {
  const getRandomValues = <T>(array: T): T => array;
  expect(install({ crypto: { getRandomValues } })).toBe(getRandomValues);
});
