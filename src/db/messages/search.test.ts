/*
 * Saves messages with files, words or both, and searches them through the real database. File
 * names and written words are both matched regardless of case, while the type `view_once` is left
 * out by the query itself.
 */
import { expect, test } from "vitest";
import { saveMessage, searchMessages } from "@/db/local";
import type { Message } from "@/types/message";

const FILE = { type: "file", uri: "blob:x", fileName: "Plan.pdf" } as const;
const PICTURE = { type: "image", uri: "blob:y" } as const;

const RECEIVED: Record<string, Partial<Message>> = {
  files: { type: "image", body: "", attachments: [FILE, FILE] }, // the type of all that came together
  "with words": { type: "image", body: "Our plan", attachments: [PICTURE, FILE] },
  sent: { type: "file", body: "Plan.pdf", attachments: [FILE], direction: "out" },
  "not opened yet": { type: "view_once", body: "[viewonce]\nOur plan", attachments: [FILE] },
};

test("what came with others is found by its name and by its words, what is to be seen once isn't", async () => {
  for (const [id, fields] of Object.entries(RECEIVED)) {
    await saveMessage({ id, chatId: "ben", direction: "in", body: "", createdAt: 1, ...fields });
  }
  // All have the same time, so the IDs are sorted to compare them without regard to the order of
  // results.
  const find = async (query: string) => (await searchMessages(query)).map(({ id }) => id).sort();
  expect(await find("PLAN.pdf")).toEqual(["files", "sent", "with words"]);
  // `files` and `sent` have only the file's name as text, which doesn't contain "our plan".
  expect(await find("our plan")).toEqual(["with words"]);
});
