/*
 * Checks what the message about a shared place gives away, and when the place expires. Messages
 * are built with the real texts of the languages and partly read back with the chat's own parser,
 * so a translation that breaks the format fails here.
 */
import { expect, test } from "vitest";
import { LANGUAGES } from "@/i18n/languages";
import { isSimulated, parseLocationMessage } from "@/screens/chats/bubble/locationText";
import { expiryOf, type Located, locationMessage, NOWHERE } from "./place";

/** As the interface does it. */
const translateInto =
  (texts: object) =>
  (key: string, values: Record<string, string> = {}): string => {
    const [group = "", name = ""] = key.split(".");
    const text = (texts as Record<string, Record<string, string>>)[group]?.[name] ?? "";
    // A placeholder without a value becomes empty, as does a key without a text.
    return text.replace(/{{(\w+)}}/g, (_, value) => values[value] ?? "");
  };
const translate = translateInto(LANGUAGES.en.texts);

const milan: Located = {
  position: { latitude: 45.46421, longitude: 9.18998 },
  place: { street: "Via Dante", streetNumber: "7", city: "Milano", country: "Italia" },
  isSimulated: false,
};

// Rounding goes to the nearest 1/200 degree: 45.46421 * 200 + 0.5 is 9093.342, cut to 9093, and
// 9093 / 200 is 45.465.
test("an approximate place tells neither the street nor the exact digits", () => {
  const exact = locationMessage(milan, true, "1h", translate);
  expect(exact).toContain("Via Dante 7, Milano, Italia (Lat: 45.4642, Lon: 9.1900)");
  // Without a name the text shows digits in its stead, and those have to be rounded too.
  for (const place of [milan.place, null]) {
    const rough = locationMessage({ ...milan, place }, false, "15m", translate);
    expect(rough).toMatch(/\(Lat: 45\.4650, Lon: 9\.1900\)$/);
    expect(rough).not.toMatch(/Dante|45\.464/);
    expect(parseLocationMessage(rough)).toMatchObject({ latitude: 45.465, longitude: 9.19 });
  }
});

test("without a position the place says that it is none", () => {
  expect(locationMessage(NOWHERE, true, "eod", translate)).toContain("(SIMULATED)");
});

test.each(Object.entries(LANGUAGES))("phones tell a place that is none in %s", (_, { texts }) => {
  // Goes through the text and back, since the message carries no flag of its own: recipients can
  // tell only by the words.
  const isNone = (located: Located, isExact: boolean) => {
    const place = parseLocationMessage(
      locationMessage(located, isExact, "1h", translateInto(texts)),
    );
    return place && isSimulated(place);
  };
  expect([isNone(NOWHERE, true), isNone(NOWHERE, false)]).toEqual([true, true]);
  expect(isNone(milan, true)).toBe(false);
});

test("a place goes at its time", () => {
  // 22:00 local time on 1 June, as months count from 0.
  const now = new Date(2026, 5, 1, 22).getTime();
  expect(expiryOf("15m", now) - now).toBe(900_000);
  expect(new Date(expiryOf("eod", now)).toTimeString()).toMatch(/^23:59:59/);
});
