/*
 * Checks which words stand for the newest message, with the sender's name taken from the stored
 * body.
 */
import { expect, test } from "vitest";
import i18n from "@/i18n";
import type { MessagePreview } from "@/types/message";
import { groupPreviewLine } from "./groupPreviewLine";

// An empty caption gives way to the label for images, a written one wins over it, and deletion
// leaves an empty line whatever the type.
test.each<[Partial<MessagePreview>, string]>([
  [{ body: "Emil: ", type: "image" }, "Emil: 📷 Image"],
  [{ body: "Emil: a lake", type: "image" }, "Emil: a lake"],
  [{ body: "", type: "image", direction: "out" }, "📷 Image"],
  [{ body: "", type: "image", deleted: true }, ""],
])("a group's row says what its newest message is: %#", (fields, line) => {
  const preview: MessagePreview = {
    id: "a",
    chatId: "group_a",
    direction: "in",
    body: "",
    createdAt: 1,
  };
  expect(groupPreviewLine({ ...preview, ...fields }, undefined, false, i18n.t)).toBe(line);
});
