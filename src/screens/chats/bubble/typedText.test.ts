/*
 * Makes sure that a typed text which looks like one of the app's markers is never taken for one.
 * Each sample is prepared for sending, resolved as on the receiving side, sorted into a kind of
 * bubble and shown in a preview. Forwarding and backing up must leave the result unchanged.
 */
import { expect, test } from "vitest";
import { previewLabel } from "@/notifications/previewLabel";
import { resolveReceivedText } from "@/socket/receiving/text";
import { typedText } from "@/socket/typedText";
import { withoutMedia } from "@/store/backup/mediaMarkers";
import { withoutGuard } from "@/utils/textGuard";
import { bubbleKind } from "./kind";

test.each([
  "[file: read this]",
  "[audio:5s: hey]",
  "[image:blob:a_1:a2V5:bm9uY2U=:token]",
  "[multi:1][image:data:image/png;base64,AA==]",
  "[viewonce] for your eyes",
  "[viewonce:data:x]",
  "[call: me later",
  "[gif: haha]",
  "[group_invite:group_1]",
  "[join_request:group_1:Tea]",
  "[contact:Ben: the plumber]",
  "[poll:Tea?|yes|no]",
  "[post:p]hello",
  "[location:home]",
  "📍 Dinner (Friday, at 8): Mario's",
])("%s is a text when somebody types it, and looks as it was typed", async (typed) => {
  const sent = typedText(typed);
  const received = await resolveReceivedText(sent, "name");
  // Nothing but a body may come out: a media address or a type would mean that the text was read
  // as a marker.
  expect(received).toEqual({ body: sent });
  const message = { id: "1", chatId: "a", createdAt: 1, direction: "in", ...received } as const;
  expect(bubbleKind(message).kind).toBe("text");
  // The translator returns its keys, so a text mistaken for a marker would show up as a key
  // instead of the typed words.
  expect(withoutGuard(previewLabel(received.body, (key) => key))).toBe(typed);

  // A received text already carries its guard, and preparing it again must not add a second one.
  const forwarded = await resolveReceivedText(typedText(received.body), "name");
  const fromEarlierVersion = await resolveReceivedText(` ${typed}`, "name");
  expect([forwarded, fromEarlierVersion]).toEqual([received, received]);
  expect(withoutMedia(received.body).text).toBe(received.body); // as it is backed up
});

test("what no envelope holds is refused, and a sticker stays one", () => {
  expect(() => typedText("\0".repeat(400_000))).toThrow("text_too_long");
  expect(typedText("[sticker:vault_ok]")).toBe("[sticker:vault_ok]");
});
