/*
 * Feeds literal texts to the parser of message markup, to the search for the first web link and to
 * the parser of shared places, and compares what comes back. Segments of markup are flattened to
 * short strings first, so that a row can hold a text next to its expected parts. A place is either
 * read into its fields or answered with null.
 */
import { describe, expect, it } from "vitest";
import { parseLocationMessage } from "./locationText";
import { firstWebLink, parseMarkup } from "./markup";

/**
 * A plain segment stays as it is and another gets its kind in front: "*a*b*" becomes "bold:a" and
 * "b*".
 */
const shown = (text: string) =>
  parseMarkup(text).map(({ kind, text: part }) => (kind === "plain" ? part : `${kind}:${part}`));

describe("markup", () => {
  it.each([
    ["", []],
    ["*a*b*", ["bold:a", "b*"]],
    ["**a**", ["*", "bold:a", "*"]],
    ["one_two_three", ["one", "italic:two", "three"]],
    ["*a\nb* `c\nd`", ["*a\nb* ", "code:c\nd"]],
    ["a@bcd @ab @abc!", ["a@bcd @ab", " ", "mention:@abc", "!"]],
    ["(https://a.example/x) xhttps://b", ["(", "url:https://a.example/x", ") xhttps://b"]],
    ["*see https://a.example*", ["bold:see https://a.example"]],
    [
      "https://a.example/x?!… or https://b.example/v1.2,",
      ["url:https://a.example/x", "?!… or ", "url:https://b.example/v1.2", ","],
    ],
    ["corvane://v1/x corvane://panic?x", ["url:corvane://v1/x", " corvane://panic?x"]],
  ])("%j", (text, segments) => {
    expect(shown(text)).toEqual(segments);
  });

  it("lets nothing turn the direction of a link, which could pass for another one", () => {
    // After U+202E text is drawn from right to left, so the end of this link would be read as the
    // start of another address.
    const turned = "\u202ehttps://moc.live/moc.elgoog//:sptth";
    // The outer right-to-left isolate would draw its two inner parts in swapped order, with
    // b.example in front, although the link leads to a.example.
    const swapped = "\u2067\u2066https://a.example/?\u2069\u2066https://b.example/\u2069\u2069";
    expect(shown(turned)).toEqual(["url:https://moc.live/moc.elgoog//:sptth"]);
    expect(shown(swapped)).toEqual(["url:https://a.example/?https://b.example/"]);
    expect(firstWebLink(swapped)).toBe("https://a.example/?https://b.example/");
    // Without a link in it, a text keeps its direction marks.
    expect(shown("\u202eabc\u202c")).toEqual(["\u202eabc\u202c"]);
  });

  it("finds the link to preview, also inside code, with what stands right behind it", () => {
    // Unlike the segments above, the link to preview keeps the full stop and the backtick behind
    // it.
    expect(firstWebLink("see `https://a.example/b.`")).toBe("https://a.example/b.`");
    expect(firstWebLink("corvane://v1/x HTTPS://A")).toBeNull();
  });
});

describe("a shared place", () => {
  it("is read with its coordinates", () => {
    const text =
      "📍 Shared location (approximate (~500m), for 1 hour): Duomo, Milan (Lat: 45.4642, Lon: 0)";
    expect(parseLocationMessage(text)).toEqual({
      precision: "approximate (~500m)",
      duration: "1 hour",
      address: "Duomo, Milan",
      latitude: 45.4642,
      longitude: 0,
    });
  });

  // Only the listed fields are compared. A latitude that is no number comes out as NaN, not as
  // null, which stands for a place without coordinates.
  it.each([
    ["📍x(a, b): c", { precision: "a", duration: "b", address: "c", latitude: null }],
    ["📍(a, b): c (d)", { address: "c (d)" }],
    ["📍(a, b): c (LAT: -, LON: 2)", { address: "c", latitude: Number.NaN, longitude: 2 }],
  ])("%s", (text, parts) => {
    expect(parseLocationMessage(text)).toMatchObject(parts);
  });

  it.each([" 📍(a, b): c", "📍 lunch?", "📍(a, b) c", "📍(a, b): c\nd", `📍(${" ".repeat(1600)}`])(
    "is not in %j",
    (text) => {
      expect(parseLocationMessage(text)).toBeNull();
    },
  );
});
