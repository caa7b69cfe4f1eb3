/*
 * Damages one stored message and checks that its chat, the paging and the chat previews still
 * load.
 */
import { expect, test } from "vitest";
import { loadChatPreviews, loadMessagePage, restartDb, saveMessage, withDb } from "../local";

test("a damaged message costs neither its chat nor the list of chats", async () => {
  for (const id of ["damaged", "sound"]) {
    await saveMessage({ id, chatId: "ben", direction: "in", body: id, createdAt: 1000 });
  }
  // 1 << 60 is far beyond the last valid Date, so a time close to the present is expected instead.
  // In the reactions, 7 isn't a list and is dropped, while the valid entry stays.
  await withDb((db) =>
    db.run(
      `UPDATE messages SET created_at = 1 << 60, attachments = '[null]', type = x'00',
         reactions = '{"👍":7,"👎":["a"]}' WHERE id = 'damaged'`,
    ),
  );
  restartDb();
  const before = Date.now();
  const [newest, ...older] = await loadMessagePage("ben");
  expect(newest).toMatchObject({ id: "damaged", reactions: { "👎": ["a"] }, attachments: [] });
  expect(newest?.createdAt).toBeLessThanOrEqual(Date.now());
  expect(newest?.createdAt).toBeGreaterThan(before - 60_000);
  expect(older).toMatchObject([{ id: "sound" }]);
  expect(await loadMessagePage("ben", { before: newest })).toMatchObject([{ id: "sound" }]);
  expect(await loadChatPreviews()).toMatchObject({ ben: { id: "damaged" } });
});
