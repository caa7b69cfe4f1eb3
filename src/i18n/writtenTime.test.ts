/*
 * Checks that the kept formats never outlive what they were made for: the language, which is part
 * of their key, and the time zone, which needs forgetTimeZone.
 */
import { expect, test, vi } from "vitest";
import { i18n } from "./translator";
import { forgetTimeZone, writtenTime } from "./writtenTime";

test("days follow the language of the app, also after it has changed", async () => {
  const written: string[] = [];
  // English comes twice, so its second turn uses the format kept from the first.
  for (const language of ["en", "it", "es", "en"]) {
    await i18n.changeLanguage(language);
    written.push(writtenTime(new Date(2026, 0, 5).getTime(), { day: "numeric", month: "long" }));
  }
  expect(written).toEqual(["January 5", "5 gennaio", "5 de enero", "January 5"]);
  expect(writtenTime(Number.NaN, {})).toBe("");
});

test("whoever travels sees the time of the place", () => {
  // The sign in these zone names is reversed: Etc/GMT-1 is an hour ahead of UTC, so 12 becomes 13,
  // and Etc/GMT-9 gives 21.
  const hours = ["Etc/GMT-1", "Etc/GMT-9"].map((zone) => {
    vi.stubEnv("TZ", zone);
    forgetTimeZone();
    return writtenTime(Date.UTC(2026, 0, 5, 12), { hour: "2-digit", hourCycle: "h23" });
  });
  expect(hours).toEqual(["13", "21"]);
  vi.unstubAllEnvs();
});
