/*
 * Checks the short text that stands for a message being answered. Each row names only the fields
 * that differ from a plain incoming message, followed by the English words expected. The rows go
 * through bodies with and without words, markers in brackets, deleted and view-once messages, and
 * groups, where the sender's name leads the body.
 */
import { expect, test } from "vitest";
import i18n from "@/i18n";
import type { Message } from "@/types/message";
import { quotedText } from "./quotedText";

/**
 * Only with a group's id is the name in front of an incoming body split off and put back. An
 * outgoing body has none, so its row begins with the marker.
 */
const GROUP = `group_${"0".repeat(32)}`;
const file = (type: "file" | "image", fileName?: string) => ({ type, uri: "blob:a", fileName });

test.each<[Partial<Message>, string]>([
  [{ body: "hello" }, "hello"],
  [{ body: "" }, "…"],
  [{ type: "video" }, "📹 Video"],
  [{ type: "image", mediaUri: "blob:a" }, "📷 Image"],
  [{ type: "image", mediaUri: "blob:a", body: "a lake" }, "a lake"],
  [{ type: "audio", mediaUri: "blob:a", body: "[audio:2s]" }, "Voice note"],
  [{ type: "image", attachments: [file("file", "a.txt"), file("file", "b.txt")] }, "a.txt, b.txt"],
  [{ type: "image", attachments: [file("image"), file("image")] }, "📷 Image"],
  [{ body: "[contact:Ben:ABC-DEFG-HIJK]" }, "👤 Contact"],
  [{ body: "[call:missed:video:0s]" }, "📹 Missed call"],
  [{ body: "[viewonce]\nsecret" }, "View once"],
  [{ body: "gone", deleted: true }, "Deleted message"],
  [{ chatId: GROUP, body: "Emil: [poll:Lunch?|Pizza|Pasta]" }, "Emil: 📊 Lunch?"],
  [{ chatId: GROUP, body: "[post:p]hello", direction: "out" }, "📣 hello"],
  [{ chatId: GROUP, body: "Emil: ", type: "image", mediaUri: "blob:a" }, "Emil: 📷 Image"],
  [{ chatId: GROUP, body: "Emil: ", type: "video", mediaUri: "blob:a" }, "Emil: 📹 Video"],
  [{ chatId: GROUP, body: "Emil: ", attachments: [file("file", "a.txt")] }, "Emil: a.txt"],
])("what is answered is told in words: %#", (fields, text) => {
  const message: Message = { id: "a", chatId: "b", direction: "in", body: "", createdAt: 1 };
  // Traced for "Emil: " with an image: the colon ends at 5, the rest is empty after trimming, so
  // the picture's name follows and gives "Emil: 📷 Image".
  expect(quotedText({ ...message, ...fields }, i18n.t)).toBe(text);
});
