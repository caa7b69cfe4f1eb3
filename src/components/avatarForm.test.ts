/*
 * Checks which form avatarForm picks for given content. Each row of the table pairs a content with
 * the whole object expected, so a stray extra field fails too. The rows follow the order in which
 * the forms are tried: photo, group, identicon, then initial.
 */
import { expect, test } from "vitest";
import { pictureOf } from "../../test/pictureOf";
import { avatarForm } from "./avatarForm";

/**
 * Kept as a constant because it is both the input and the expected uri. At 256 by 256 it passes
 * the pixel limit for data addresses, while the 4000 by 4000 one below, 16 million pixels, is
 * refused and the seed decides instead.
 */
const PHOTO = pictureOf(256, 256);

/**
 * `system` is true for a first character above code 255, which also keeps its case: "é" is 233 and
 * becomes "É", but "ж" is 1078 and stays small.
 */
const initial = (text: string, system = false) => ({ kind: "initial", text, system });

test.each([
  [{ name: PHOTO }, { kind: "photo", uri: PHOTO }],
  [
    { photoUri: pictureOf(4000, 4000), seed: "s" },
    { kind: "identicon", seed: "s" },
  ],
  [
    { photoUri: "file:///a.jpg", group: true, seed: "s" },
    { kind: "photo", uri: "file:///a.jpg" },
  ],
  [{ group: true, seed: "s" }, { kind: "group" }],
  [
    { name: "Bob", seed: "s" },
    { kind: "identicon", seed: "s" },
  ],
  [{ name: "  bob " }, initial("B")],
  [{ name: "élodie" }, initial("É")],
  [{ name: "🦊 Fox" }, initial("🦊", true)],
  [{ name: "жанна" }, initial("ж", true)],
  [{ name: "" }, initial("?")],
  [{}, initial("?")],
])("%o", (content, form) => {
  // The first row passes a picture as the name: avatarForm tries photoUri and then the trimmed
  // name, so either can supply the photo.
  expect(avatarForm(content)).toEqual(form);
});

test("a web address is never loaded", () => {
  const address = "https://example.org/seen-by.png";
  // The address fits none of the local prefixes, so it is treated as an ordinary name and only its
  // first letter is left, in capitals.
  expect(avatarForm({ name: address })).toEqual(initial("H"));
  // As a photoUri the address is passed over without an error, and the choice moves on to the
  // seed.
  expect(avatarForm({ photoUri: address, seed: "s" }).kind).toBe("identicon");
});
