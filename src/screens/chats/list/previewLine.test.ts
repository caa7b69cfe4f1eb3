/*
 * Checks the line a chat's row gets from a message; the translator returns its key, so the
 * expected texts show which key was chosen.
 */
import { expect, test } from "vitest";
import { withoutGuard } from "@/utils/textGuard";
import { messageLine } from "./previewLine";

// Text that looks like a call marker is a call in a text message, but stays literal as a file's
// name.
test.each([
  ["text", "[call:missed:audio:0s]", "📞 chat.missedCall"],
  ["video", "", "🎬 attachSheet.video"],
  ["file", "[call:missed:audio:0s]", "[call:missed:audio:0s]"],
  ["file", "notes.txt", "notes.txt"],
  ["file", "", "📎 attachSheet.file"],
])("of a %s %j a chat's row says %j", (type, body, line) => {
  const message = { id: "1", chatId: "a", direction: "in", createdAt: 1, type, body } as const;
  expect(withoutGuard(messageLine(message, (key) => key))).toBe(line);
});

// Outgoing, a missed call reads as not answered.
test("an own call is called what the chat calls it", () => {
  const call = { id: "1", chatId: "a", direction: "out", createdAt: 1 } as const;
  const body = "[call:missed:video:0s]";
  expect(messageLine({ ...call, body }, (key) => key)).toBe("📹 chat.callNoAnswer");
});
