/*
 * Checks what a screen reader says when a message comes into a group. The sender's name that leads
 * the body must not be heard, since the author is announced separately, and markers have to be
 * turned into words.
 */
import { expect, test } from "vitest";
import i18n from "@/i18n";
import type { Message } from "@/types/message";
import { spokenArrival } from "./spokenMessage";

test.each<[Partial<Message>, string]>([
  [{ body: "Emil: see: [here]" }, "see: [here]"],
  [{ body: "Emil: [poll:Lunch?|Pizza|Pasta]" }, "📊 Lunch?"],
  [{ body: "Emil: [post:gp]The doors are open" }, "The doors are open"],
  [{ body: "Emil: ", type: "image", mediaUri: "blob:a" }, "📷 Image"],
  [
    { body: "Emil: [audio:65s]", type: "audio", mediaUri: "blob:a" },
    "Voice note, 1 minute 5 seconds",
  ],
])("what comes into a group is told in words: %#", (fields, words) => {
  const message: Message = {
    id: "a",
    chatId: `group_${"0".repeat(32)}`,
    senderId: "EML-AAAA-AAAA",
    direction: "in",
    body: "",
    createdAt: 1,
  };
  // No contact is stored for this sender, so the first 8 characters of the id serve as the name:
  // "EML-AAAA-AAAA" is cut to "EML-AAAA".
  expect(spokenArrival({ ...message, ...fields }, i18n.t)).toBe(`EML-AAAA: ${words}`);
});
