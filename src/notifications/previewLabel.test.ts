/*
 * Puts message bodies and channel posts through the label functions and compares whole strings, so
 * a changed emoji, space or English word fails a row. The real `i18n.t` translates, and the rows
 * expect its English texts. A body that no marker rule accepts must come back as it stands.
 */
import { expect, test } from "vitest";
import i18n from "@/i18n";
import { bodyOfPost, lineLabel, previewLabel } from "./previewLabel";

// An empty field counts as given: `[call::audio:0s]` splits into status "" and media "audio", so
// the default "missed" doesn't step in and a plain voice call is named.
test.each([
  ["", ""],
  ["Hi [image:x]", "Hi [image:x]"],
  ["ha".repeat(5_000), "ha".repeat(500)],
  ["[poll: Lunch? |a|b]", "📊 Lunch?"],
  ["[poll:|a|b]", "📊 Poll"],
  ["[call:missed:audio:0s]", "📞 Missed call"],
  ["[call:declined:video:0s]", "📹 Declined call"],
  ["[call:failed:audio:0s]", "📞 Call failed"],
  ["[call:answered:video:61s]", "📹 Video call"],
  ["[call::audio:0s]", "📞 Voice call"],
  ["[call:constructor:audio:0s]", "📞 Voice call"],
  ["[call:]", "📞 Voice call"],
  ["[call]", "[call]"],
  ["[group_invite:x]", "👥 Group invitation"],
  ["[join_request:id: Chess :x]", "👥 Join request · Chess"],
  ["[join_request:id]", "👥 Join request"],
  ["[gif:x]", "🎞 GIF"],
  ["[sticker:x]", "🖼 Sticker"],
  ["[image:x]with a caption", "📷 Image"],
  ["[viewonce]x", "👁 View once"],
  ["[viewonce:video]x", "👁 View once"],
  ["[contact:Anna:04H-MASW-9NF6]", "👤 Contact"],
  ["[file: plan.pdf :x]", "📎 plan.pdf"],
  ["[file::x]", "📎 File"],
  ["[post:gp]News", "📣 News"],
  ["Anna: [post:]News", "📣 Anna: News"],
  ["Anna [post:]News", "Anna [post:]News"],
  ["[post:GP]News", "[post:GP]News"],
  ["[post:abcdefghi]News", "[post:abcdefghi]News"],
])("%j reads %j", (body, label) => {
  expect(previewLabel(body, i18n.t)).toBe(label);
});

test("a single line begins with the first word, and joins what lies between the others", () => {
  // The 5,000 line breaks alone exceed the limit of 1,000, so cutting before white space is
  // dropped would leave nothing.
  expect(lineLabel(`${"\n".repeat(5_000)}Good \n\n\t morning`, i18n.t)).toBe("Good morning");
  expect(lineLabel("x".repeat(5_000), i18n.t)).toHaveLength(1_000);
});

test.each([
  ["", { kind: "image", mime: "image/gif" }, "🎞 GIF"],
  ["", { kind: "image", mime: "image/jpeg" }, "📷 Image"],
  ["", { kind: "audio" }, "🎙 Voice note"],
  ["Look", { kind: "image" }, "Look"],
] as const)("a channel's post of %j with %j reads %j", (body, media, label) => {
  // Without words, `bodyOfPost` returns a bare opening such as `[gif:`, which is enough to find
  // the tag.
  expect(previewLabel(bodyOfPost({ body, media: { uri: "", ...media } }), i18n.t)).toBe(label);
});
