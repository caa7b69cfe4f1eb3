/*
 * Checks the parsing, preview and typing helpers for a date and time in Spanish: fields that parse
 * give a preview, others give null and the message for invalid input.
 */
import { beforeAll, expect, test } from "vitest";
import i18n from "@/i18n";
import { parseDateTime, previewText, withColon, withDashes, writtenDate } from "./dateTime";

beforeAll(() => void i18n.changeLanguage("es"));

// A null preview marks invalid fields. The day is only checked against 31, so 30 February 2025
// runs on to 2 March, while year 999999 is beyond what Date can hold.
test.each([
  ["2025-12-31", "15:30", "Mié 31 Dic a las 15:30"],
  ["2025-1-5", "9:5", "Dom 5 Ene a las 09:05"],
  ["2025-02-30", "12:00", "Dom 2 Mar a las 12:00"],
  ["2024-02-29", "00:00", "Jue 29 Feb a las 00:00"],
  ["2025-13-01", "12:00", null],
  ["2025-12-00", "12:00", null],
  ["2025-12-31", "24:00", null],
  ["2025-12-31", "12:60", null],
  ["2025/12/31", "12:00", null],
  ["2025-12-31", "15.30", null],
  ["2025-12-", "12:00", null],
  ["999999-1-1", "12:00", null],
  ["", "", null],
])("%s, %s reads %s", (date, time, preview) => {
  expect(previewText(date, time)).toBe(preview ?? "Fecha/hora inválida");
  expect(parseDateTime(date, time) === null).toBe(preview === null);
});

test("what the fields show is read as the same minute", () => {
  // The 30 seconds are lost, as the fields hold whole minutes.
  const date = new Date(2026, 0, 1, 0, 2, 30);
  const written = writtenDate(date);
  expect(written).toEqual(["2026-01-01", "00:02"]);
  expect(parseDateTime(...written)).toEqual(new Date(2026, 0, 1, 0, 2));
});

test("digits alone are enough", () => {
  const type = (text: string, read: (typed: string) => string) =>
    [...text].reduce((typed, digit) => read(typed + digit), "");
  expect([type("20251231", withDashes), type("1530", withColon)]).toEqual(["2025-12-31", "15:30"]);
  expect([type("2025-1-5", withDashes), type("9:5", withColon)]).toEqual(["2025-1-5", "9:5"]);
  // In "245" the colon comes with the second digit, since 24 is no hour: "2", "2:4", "2:45".
  expect(["930", "0930", "2359", "245"].map((digits) => type(digits, withColon))).toEqual([
    ...["9:30", "09:30", "23:59", "2:45"],
  ]);
});
