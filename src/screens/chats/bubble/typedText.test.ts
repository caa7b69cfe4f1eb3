import { expect, test } from "vitest";
import { previewLabel } from "@/notifications/previewLabel";
import { resolveReceivedText } from "@/socket/receiving/text";
import { typedText } from "@/socket/typedText";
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
])("%s is a text when somebody types it", async (typed) => {
  const received = await resolveReceivedText(typedText(typed), "name");
  expect(received.body.trim()).toBe(typed);
  const message = { id: "1", chatId: "a", createdAt: 1, direction: "in", ...received } as const;
  expect(bubbleKind(message).kind).toBe("text");
  expect(previewLabel(received.body, (key) => key).trim()).toBe(typed);
});

test("what no envelope holds is refused, and a sticker stays one", () => {
  expect(() => typedText("\0".repeat(400_000))).toThrow("text_too_long");
  expect(typedText("[sticker:vault_ok]")).toBe("[sticker:vault_ok]");
});
