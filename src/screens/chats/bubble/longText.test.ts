/*
 * Checks where a long message is cut, and that cutting it into parts loses nothing.
 */
import { expect, test } from "vitest";
import { endOfLines, partsOf } from "./longText";

// Rows of 41 letters and a line break fill two lines of 40 each, so 50 of the 60 rows use up the
// 100 lines.
test.each([
  ["", 0],
  ["short\ntext", 10],
  ["x".repeat(3_900), 3_900],
  ["x".repeat(100_000), 4_000],
  ["\n".repeat(100_000), 100],
  [`${"x".repeat(41)}\n`.repeat(60), 50 * 42],
  [`${"word ".repeat(798)}https://example.org/page and more`, 798 * 5],
  [`${"\n".repeat(99)}https://example.org/page?of=somebody&and=more`, 99],
  [`a ${"字".repeat(5_000)}`, 4_000],
  [`a${"😀".repeat(3_000)}`, 3_999],
])("what is drawn of a text is limited in lines too: %#", (text, end) => {
  expect(endOfLines(text)).toBe(end);
});

test("the parts are the whole text", () => {
  const text = `a\r\n\n${"word ".repeat(3_000)}${"\n".repeat(500)}end`;
  const parts = partsOf(text, 40, 30);
  expect(parts.join("")).toBe(text);
  expect(partsOf(text, 40, 2)).toEqual(parts.slice(0, 2));
});
