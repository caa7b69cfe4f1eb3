/*
 * Holds the text format of media, group posts and votes in place. What the builders write is
 * compared letter by letter, and the readers get both such text and malformed input. A reader
 * refuses by giving null, except for group posts, where the text comes back whole and unflagged.
 * The functions share no state, so the cases don't depend on their order.
 */
import { describe, expect, it, test } from "vitest";
import type { MessageAttachment } from "@/types/message";
import {
  buildGroupPostBody,
  buildMultiPayload,
  mediaMimeFor,
  mediaWireText,
  parseGroupPostMarker,
  parseMultiPayload,
  parseVote,
} from "./bodyMarkers";

const BLOB = "blob:a_1:a2V5:bm9uY2U=:token";

describe("several attachments in one message", () => {
  it("come back as they were sent", () => {
    // 2.6 s are rounded and travel as "3s", a missing name becomes "file", and "a:[1].pdf" loses
    // the characters that would end its marker.
    const attachments: MessageAttachment[] = [
      { type: "image", uri: BLOB },
      { type: "audio", uri: BLOB, duration: 2.6 },
      { type: "file", uri: BLOB },
      { type: "file", uri: BLOB, fileName: "a:[1].pdf" },
    ];
    const text = buildMultiPayload(attachments, "[hi] there");
    expect(text).toBe(
      `[multi:4][image:${BLOB}][audio:3s:${BLOB}][file:file:${BLOB}][file:a1.pdf:${BLOB}]\u2060[hi] there`,
    );
    expect(parseMultiPayload(text)).toEqual({
      attachments: [
        { type: "image", uri: BLOB },
        { type: "audio", uri: BLOB, duration: 3 },
        { type: "file", uri: BLOB, fileName: "file" },
        { type: "file", uri: BLOB, fileName: "a1.pdf" },
      ],
      caption: "\u2060[hi] there",
    });
  });

  it("never name a file of this phone or an address", () => {
    const refs = [
      "file:///data/x.db",
      "doc:media/x",
      "https://x.test/a.jpg",
      "/etc/passwd",
      "blob:x",
    ];
    for (const ref of refs) expect(parseMultiPayload(`[multi:1][image:${ref}]`)).toBeNull();
    // One unusable attachment is skipped and reading goes on behind it. The 2 in the head isn't
    // compared with the one attachment that is left.
    expect(
      parseMultiPayload(`[multi:2][video:file:///x][image:data:image/png;base64,AA==]a`),
    ).toEqual({
      attachments: [{ type: "image", uri: "data:image/png;base64,AA==" }],
      caption: "a",
    });
  });

  it.each(["[multi:2]only text", "[multi:2", "[multi:1][image:open", "plain"])(
    "are not found in %s",
    (text) => expect(parseMultiPayload(text)).toBeNull(),
  );
});

describe("group posts", () => {
  it("carry their flags in any order", () => {
    const flags = { asGroup: true, pinned: true, silent: true, repliesOff: true };
    expect(buildGroupPostBody("x", flags)).toBe("[post:gpsr]x");
    expect(parseGroupPostMarker("[post:rgz]a]b")).toEqual({
      isPost: true,
      asGroup: true,
      pinned: false,
      silent: false,
      repliesOff: true,
      text: "a]b",
    });
  });

  // In turn: nine letters where eight are the limit, a capital, no closing bracket, and no tag at
  // the start.
  it.each(["[post:abcdefghi]x", "[post:G]x", "[post:g", "g]x"])("are not %s", (text) => {
    expect(parseGroupPostMarker(text)).toMatchObject({ isPost: false, asGroup: false, text });
  });
});

test("a vote is never so long that votes fill the phone's memory", () => {
  const vote = { pollId: "poll", option: 2, commitment: "c" };
  expect(parseVote("[vote:poll:2:c:n]")).toEqual(vote);
  expect(parseVote(`[vote:poll:2:c:${"n".repeat(1_000)}]`)).toBeNull();
});

describe("sending a media bubble again", () => {
  // An image's caption gets the guard, for it begins with a bracket. Audio takes its seconds from
  // the stored body, or 0 without them. A file isn't sent again this way: its body comes back
  // unchanged.
  it.each([
    ["image", "[note]", `[image:${BLOB}]\u2060[note]`],
    ["video", "", `[video:${BLOB}]`],
    ["audio", "[audio:12s]", `[audio:12s:${BLOB}]`],
    ["audio", "", `[audio:0s:${BLOB}]`],
    ["file", "a.pdf", "a.pdf"],
  ])("%s with body %j", (type, body, text) => {
    expect(mediaWireText({ type, body, mediaUri: BLOB })).toBe(text);
  });

  it("keeps GIFs moving", () => {
    expect(mediaMimeFor("image", "/a/b.GIF")).toBe("image/gif");
  });
});
