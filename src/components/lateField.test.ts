/*
 * Plays reports of a text field through `readField`, `readCursor` and `changeText`, and checks
 * what counts as newly written. The state that one call returns goes into the next, as the outcome
 * depends on the order of the reports.
 */
import { expect, test } from "vitest";
import { changeText, NOTHING_LATE, readCursor, readField } from "./lateField";

/**
 * Begins with the field still holding what has gone out, then passes the `late` of each report on
 * to the next. Gives what the last report leaves as written.
 */
const readAll = (gone: string, ...reports: string[]): string =>
  reports.reduce(
    ([, late], reported) => readField(reported, late),
    readField(gone, { ...NOTHING_LATE, gone }),
  )[0];

// In the third case "Ye" and "Y" shorten what counts as gone to "Y", so "Ya" leaves "a". In the
// fourth, "Yet " shares its first letter with "Yes" and takes its place, which leaves "w".
test.each([
  ["letters after it", ["YesH", "YesHi"], "Hi"],
  ["the same letters again", ["YesY", "YesYe", "YesYes"], "Yes"],
  ["letters taken off it", ["Ye", "Y", "Ya"], "a"],
  ["its word corrected", ["Yet ", "Yet w"], "w"],
  ["another text in its place", ["Hello"], "Hello"],
])("what has gone out isn't written again: %s", (_, reports, written) => {
  expect(readAll("Yes", ...reports)).toBe(written);
});

test("of several words only the last can be another one", () => {
  // "See you " has to match exactly, and the word after it may differ.
  expect(readAll("See you tomorow", "See you tomorrow ", "See you tomorrow Ok")).toBe("Ok");
  // "Send it" shares the first letter, but doesn't begin with "See ", so all of it is new.
  expect(readAll("See you", "Send it")).toBe("Send it");
});

test("a text that was put back stays, whatever is typed before the field has it", () => {
  const late = { gone: "", back: "Hello" };
  const [written, still] = readField("x", late);
  expect(written).toBe("Hello\nx");
  // The cursor at 1 isn't past 7 - 5 = 2, so it doesn't show that the field has "Hello".
  expect(readCursor(1, written, still)).toEqual(late);
  expect(readField("Hello\nxy", still)).toEqual(["Hello\nxy", NOTHING_LATE]);
  expect(readCursor(0, "Hello", late)).toEqual(late);
  expect(readCursor(5, "Hello", late)).toEqual(NOTHING_LATE); // from here on it can be deleted
});

// The number is the cursor. At 6, "Hi " may still be reported and is remembered as gone; at 0
// nothing is. A completion is neither a removal nor something put in front, so the state stays as
// it was.
test.each([
  ["taken out in front", "Hi you", "you", 6, { gone: "Hi ", back: "" }],
  ["taken out behind the cursor", "Hi you", "", 0, NOTHING_LATE],
  ["put into an empty field", "", "Hi", 0, { gone: "", back: "Hi" }],
  ["put in front", "you", "Hi\nyou", 3, { gone: "", back: "Hi" }],
  ["completed", "@An", "@Anna ", 3, NOTHING_LATE],
])("what the app changes may show late: %s", (_, text, next, cursor, late) => {
  expect(changeText(text, next, cursor, NOTHING_LATE)).toEqual(late);
});
