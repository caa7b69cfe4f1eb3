/*
 * Checks how a peer's text is split into body, type and media by `resolveReceivedText`, and which
 * blobs `blobsOf` then finds in the result. The table covers references that need no file, while
 * the last test writes inline data and reads the files back.
 */
import { expect, test } from "vitest";
import { files } from "@/platform/files";
import { fromUtf8 } from "@/utils/encoding";
import { blobsOf, resolveReceivedText } from "./text";

/**
 * The reference has colons of its own, so the parsers can't simply split a marker at each colon.
 */
const BLOB = "blob:abc:a2V5:bm9uY2U=:token";
const DATA = "data:image/jpeg;base64,aGVsbG8=";

// A reference that a peer may not name ends differently by marker: audio and file keep their type
// and lose the media, while an image stays as plain text.
test.each([
  ["[audio:12s:BLOB]", { body: "[audio:12s]", type: "audio", mediaUri: BLOB }],
  ["[audio:12s:file:///secret]", { body: "[audio:12s]", type: "audio" }],
  ["[image:BLOB]a [caption]", { body: "a [caption]", type: "image", mediaUri: BLOB }],
  ["[image:BLOB]\u2060[hi] you", { body: "[hi] you", type: "image", mediaUri: BLOB }],
  ["[image:BLOB] [hi] you", { body: "[hi] you", type: "image", mediaUri: BLOB }],
  ["[image:BLOB]📍 Rome", { body: "\u2060📍 Rome", type: "image", mediaUri: BLOB }],
  ["[video:BLOB]", { body: "", type: "video", mediaUri: BLOB }],
  ["[viewonce:BLOB] look ", { body: "[viewonce]\nlook", type: "view_once", mediaUri: BLOB }],
  ["[viewonce:audio:3:BLOB]", { body: "[viewonce:audio:3s]", type: "view_once", mediaUri: BLOB }],
  ["[file:report.pdf:BLOB]", { body: "report.pdf", type: "file", mediaUri: BLOB }],
  ["[file:report.pdf:doc:wallet]", { body: "report.pdf", type: "file" }],
  [
    "[multi:2][video:BLOB][image:https://tracker.example]both",
    { body: "both", type: "video", attachments: [{ type: "video", uri: BLOB }] },
  ],
  ["[image:file:///data/secret.jpg]", { body: "[image:file:///data/secret.jpg]" }],
  ["[location:1,2]", { body: "[location:1,2]" }],
])("%s", async (text, resolved) => {
  const found = await resolveReceivedText(text.replaceAll("BLOB", BLOB), "name");
  expect(found).toEqual(resolved);
  expect(blobsOf(found)).toEqual(text.includes("BLOB") ? [BLOB] : []);
});

test("a text made to be searched for ages holds nobody up", async () => {
  // Two million characters with no closing bracket, so `parseAudio` gives up before its pattern
  // runs.
  const text = `[audio:${"s:".repeat(1_000_000)}`;
  expect(await resolveReceivedText(text, "name")).toEqual({ body: text });
});

test("inline media become files", async () => {
  const picture = await resolveReceivedText(`[image:${DATA}]hi`, "one");
  expect(picture).toEqual({
    body: "hi",
    type: "image",
    mediaUri: `${files.cacheDirectory}img_one.jpg`,
  });
  expect(fromUtf8(await files.readBytes(String(picture.mediaUri)))).toBe("hello");
  const once = await resolveReceivedText(`[viewonce:${DATA}|look]`, "two");
  expect(once).toMatchObject({ body: "[viewonce]\nlook", type: "view_once" });
  // The last bracket closes the marker, and the first bar ends the data. The caption is what
  // remains, "a|b]", with its own bar and bracket.
  const bars = await resolveReceivedText(`[viewonce:${DATA}|a|b]]`, "three");
  expect(bars).toMatchObject({ body: "[viewonce]\na|b]" });
  expect(fromUtf8(await files.readBytes(String(bars.mediaUri)))).toBe("hello");
});
