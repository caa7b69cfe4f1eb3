/*
 * Checks which form a message is drawn in, mostly through a table of messages and the kind
 * expected for them. Many rows set fields that compete, so they pin the order in which
 * `bubbleKind` asks its questions. The last test reads the source code itself, to keep the list of
 * marker tags complete.
 */
import { expect, it } from "vitest";
import { MARKER_TAGS } from "@/types/markers";
import type { Message } from "@/types/message";
import { sourceFiles } from "../../../../test/sourceFiles";
import { bubbleKind } from "./kind";

const PLACE = "📍 Here (exact, for 1 hour): Duomo";
const attachments = [{ type: "image", uri: "blob:x" }] as const;

/**
 * Fields are laid over a bare incoming message in chat "a". With `chatId` "group_1" an invitation,
 * a join request and a view-once mark count as typed words, while a contact card is still a card.
 * The last row has over four million characters and must stay a text.
 */
const CASES: [kind: string, message: Partial<Message>][] = [
  ["deleted", { deleted: true, body: PLACE }],
  ["location", { body: PLACE, type: "image", mediaUri: "blob:x" }],
  ["attachments", { attachments: [...attachments], type: "video" }],
  ["text", { attachments: [], body: "a" }],
  ["video", { type: "video" }],
  ["audio", { type: "audio", mediaUri: "blob:x" }],
  ["text", { type: "audio", body: "[audio:3s]" }],
  ["file", { type: "file", body: "[call:missed]" }],
  ["viewOnceAudio", { body: "[viewonce:audio:5s]" }],
  ["viewOnce", { body: "[viewonce]\ncaption", type: "image", mediaUri: "blob:x" }],
  ["image", { type: "image", mediaUri: "blob:x", body: "[call:missed]" }],
  ["call", { body: "[call:missed:audio:0s]" }],
  ["groupInvite", { body: "[group_invite:a]" }],
  ["text", { body: "[group_invite:a" }],
  ["joinRequest", { body: "[join_request:a:b:c]" }],
  ["contact", { body: "[contact:Ben:ABC]" }],
  ["text", { body: "[contact:Ben:ABC] hello" }],
  ["sticker", { body: "[sticker:vault_ghost]" }],
  ["text", { body: "[sticker:other]" }],
  ["oldGif", { body: "[gif:https://a.example]" }],
  ["text", { body: "[gif:]" }],
  ["text", { chatId: "group_1", body: "[join_request:group_1:Tea]" }],
  ["text", { chatId: "group_1", body: "[group_invite:group_1]" }],
  ["image", { chatId: "group_1", body: "[viewonce]", type: "image", mediaUri: "blob:x" }],
  ["contact", { chatId: "group_1", body: "[contact:Ben:ABC]" }],
  ["text", { body: `[call:${"x".repeat(4 << 20)}]` }],
];

it.each(CASES)("%s", (kind, fields) => {
  const message: Message = { id: "1", chatId: "a", direction: "in", body: "", createdAt: 1 };
  expect(bubbleKind({ ...message, ...fields }).kind).toBe(kind);
});

it("reads names without what would turn the text around them", () => {
  const message: Message = { id: "1", chatId: "a", direction: "in", body: "", createdAt: 1 };
  const body = "[join_request:a:My: \u202eclub]";
  expect(bubbleKind({ ...message, body })).toMatchObject({ groupId: "a", groupName: "My: club" });
});

it("reads a contact card up to its last colon: a name can have others", () => {
  const message: Message = { id: "1", chatId: "a", direction: "in", body: "", createdAt: 1 };
  const card = bubbleKind({ ...message, body: "[contact:Ben :):ABC]" });
  expect(card).toMatchObject({ name: "Ben :)", id: "ABC" });
});

it("finds no marker in the code that isn't in the list, where typed texts could fake it", () => {
  const known = new Set<string>([...MARKER_TAGS, "group", "vote"]); // these two never show
  // Looks for a quote, a backtick or a "^" followed by a bracket, a tag and a colon, as in
  // "[call:". Doc comments are cut out first, since they may quote markers that no code uses. What
  // remains is listed with its path, so a failure names the place.
  const unknown = sourceFiles().flatMap(({ path, code }) =>
    [...code.replace(/\/\*\*.*?\*\//gs, "").matchAll(/["`^]\\?\[([a-z_]+):/g)]
      .map(([, tag = ""]) => tag)
      .filter((tag) => !known.has(tag))
      .map((tag) => `${path}: [${tag}:`),
  );
  expect(unknown).toEqual([]);
});
