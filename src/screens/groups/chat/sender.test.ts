/*
 * Checks how a message's sender and words are read, and how names are coloured. One small group,
 * whose first member is its admin, serves the cases about senders. Poll parsing is tested here
 * too, since it works on what writtenText returns.
 */
import { expect, test } from "vitest";
import type { Group } from "@/types/group";
import type { Message } from "@/types/message";
import { parsePollBody } from "../polls/pollText";
import { colorFromId, inkFromId, senderOf, writtenText } from "./sender";

const group: Group = {
  id: "group_1",
  name: "Friends",
  members: ["AAA-AAAA-AAAA", "BBB-BBBB-BBBB"],
  createdAt: 1,
  adminId: "AAA-AAAA-AAAA",
};
/**
 * Makes received messages; cases about the user's own override the direction.
 */
const from = (senderId: string, body: string): Message => ({
  id: "m",
  chatId: group.id,
  direction: "in",
  senderId,
  body,
  createdAt: 1,
});

// The values are fixed, so a change to how an ID is turned into a colour fails here. An empty ID
// has a colour too.
test("colours stay those of earlier versions", () => {
  expect([colorFromId(""), colorFromId("abc"), colorFromId("Alexander")]).toEqual([
    "#5bf2b9",
    "#a78bfa",
    "#a78bfa",
  ]);
});

/**
 * Relative luminance as WCAG defines it, from 0 for black to 1 for white.
 */
function luminanceOf(color: string): number {
  const [red = 0, green = 0, blue = 0] = [1, 3, 5].map((at) => {
    const part = Number.parseInt(color.slice(at, at + 2), 16) / 255;
    return part <= 0.03928 ? part / 12.92 : ((part + 0.055) / 1.055) ** 2.4;
  });
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
}

test.each([
  { dark: true, bg: "#0a0e0d" },
  { dark: false, bg: "#f1efe7" },
])("names can be read in both palettes", (palette) => {
  // A hundred IDs are enough to meet all eight inks, so the loop below checks each of them.
  const inks = new Set(Array.from({ length: 100 }, (_, i) => inkFromId(`${i}`, palette)));
  expect(inks.size).toBe(8);
  for (const ink of inks) {
    // Sorted by luminance, so the ratio is right for light names on dark as well as dark on light.
    const [dark = 0, light = 0] = [ink, palette.bg].map(luminanceOf).sort((a, b) => a - b);
    expect((light + 0.05) / (dark + 0.05)).toBeGreaterThan(4.5);
  }
});

test("more options than anybody can vote on are a text", () => {
  const withOptions = (count: number) => `[poll:Lunch?${"|a".repeat(count)}]`;
  expect(parsePollBody(withOptions(6))?.options).toHaveLength(6);
  // One option is too few and seven are one too many; the huge count must give null as well.
  for (const count of [1, 7, 20_000]) expect(parsePollBody(withOptions(count))).toBeNull();
  expect(parsePollBody(`[poll:${"long ".repeat(10_000)}?|yes|no]`)).toBeNull();
});

test("a message is its sender's, whatever the sender is called now", () => {
  // The body begins with the name used when it was sent. That is dropped, while the colon inside
  // an option stays.
  const poll = from("AAA-AAAA-AAAA", "Alice: [poll:Lunch?|Pizza|Sushi: raw]");
  expect(parsePollBody(writtenText(poll))?.options).toEqual(["Pizza", "Sushi: raw"]);
  expect(senderOf(poll, group, () => "Ali")).toMatchObject({ name: "Ali", badge: "ADMIN" });
  // With no name known, the first two parts of the ID stand for it.
  expect(senderOf(from("BBB-BBBB-BBBB", "x: y"), group, () => undefined)?.name).toBe("BBB-BBBB");
  expect(writtenText({ ...poll, direction: "out", body: "a: b" })).toBe("a: b");
});

test.each([
  ["[image:data:image/jpeg;base64,AQID][post:gp]News", "[post:gp]News"],
  ["[file:plan.txt:blob:a_1:a2V5:bm9uY2U=:token]", "plan.txt"],
])("of an own announcement from an earlier version its words are shown: %s", (body, text) => {
  // An image marker in front is dropped and the post marker kept; of a file marker only the file's
  // name is left.
  expect(writtenText({ ...from("AAA-AAAA-AAAA", body), direction: "out" })).toBe(text);
});
