import { expect, test } from "vitest";
import { files } from "@/platform/files";
import type { Message } from "@/types/message";
import { mediaDirectory } from "@/utils/mediaPaths";
import {
  deleteContactMessages,
  deleteExpiredMessages,
  insertReceivedMessage,
  restartDb,
  saveMessage,
  setMessageDeleted,
  setRemoteMessageDeleted,
  updateMessageMediaUri,
  wipeUnusedMedia,
  withDb,
} from "../local";

const HOST = `${"a".repeat(56)}.onion`;
const PICTURE = `blob:picture:key:nonce:token:${HOST}`;
const KEPT = `${mediaDirectory()}picture@${HOST}.enc`;
const OPENED = `${files.cacheDirectory}dec_picture@${HOST}.0011.jpg`;

const message = (id: string, chatId: string, fields: Partial<Message>): Message => ({
  id,
  chatId,
  direction: "out",
  body: "",
  createdAt: 1,
  ...fields,
});
const received = (id: string, chatId: string, fields: Partial<Message>) =>
  insertReceivedMessage(message(id, chatId, { direction: "in", senderId: chatId, ...fields }));
const write = (uri: string) => files.writeBytes(uri, new Uint8Array(3));
const exists = async (uri: string) => (await files.info(uri)).exists;
const pictureExists = async () => [await exists(KEPT), await exists(OPENED)];

test("a picture stays until the last message that shows it is gone", async () => {
  await write(KEPT);
  await write(OPENED);
  await received("original", "ana", { mediaUri: PICTURE });
  await saveMessage(message("forwarded", "ben", { mediaUri: PICTURE }));
  await saveMessage(message("for a minute", "carl", { mediaUri: PICTURE, expiresAt: 2 }));
  // sent back by someone who wants it gone, in words of his own
  const sentBack = [{ type: "image", uri: `blob:picture:other:other:other:${HOST}` }] as const;
  await received("sent back", "ben", { attachments: [...sentBack] });

  expect(await setRemoteMessageDeleted("sent back", "ben", "ben")).toBe(true);
  await deleteExpiredMessages();
  await deleteContactMessages("ana");
  expect(await pictureExists()).toEqual([true, true]);
  await setMessageDeleted("forwarded");
  expect(await pictureExists()).toEqual([false, false]);
});

test("so does a local file, however it is named, and in a database that is older than this rule", async () => {
  const photo = `${files.documentDirectory}media/photo.jpg`;
  await write(photo);
  await saveMessage(message("one", "ana", { mediaUri: photo }));
  await saveMessage(
    message("two", "ben", { attachments: [{ type: "image", uri: "doc:media/photo.jpg" }] }),
  );
  await withDb((db) =>
    db.execute(`DROP TRIGGER media_uses_deleted; DROP TRIGGER media_uses_changed;
      DROP TABLE media_uses`),
  );
  restartDb();

  await setMessageDeleted("two");
  expect(await exists(photo)).toBe(true);
  await updateMessageMediaUri("one", PICTURE); // it has been uploaded
  await wipeUnusedMedia([photo, PICTURE]);
  expect(await exists(photo)).toBe(false);
});
