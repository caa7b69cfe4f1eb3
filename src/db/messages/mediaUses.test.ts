/*
 * Lets messages show files on disk, takes the messages away in different ways and checks when the
 * files go. Triggers note a file as soon as no message in the database shows it any more, and
 * `deleteExpiredMessages` works through these notes even when no message has expired. Profiles
 * have a database each but share the files, so some tests switch the slot and have to switch back
 * to `self`.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { setFault } from "@/platform/faults";
import { files } from "@/platform/files";
import type { Message } from "@/types/message";
import { mediaDirectory } from "@/utils/mediaPaths";
import {
  deleteContactMessages,
  deleteExpiredMessages,
  deleteIdentitySlot,
  getMessage,
  insertReceivedMessage,
  restartDb,
  saveMessage,
  setActiveDbSlot,
  setMessageDeleted,
  setRemoteMessageDeleted,
  takeOverMedia,
  updateMessageMediaUri,
  withDb,
} from "../local";

const HOST = `${"a".repeat(56)}.onion`;
const PICTURE = `blob:picture:key:nonce:token:${HOST}`;
/**
 * The name is made of the reference's first part and the host. The parts between them don't count,
 * so references that differ there still mean the same file.
 */
const KEPT = `${mediaDirectory()}picture@${HOST}.enc`;
const OPENED = `${files.cacheDirectory}dec_picture@${HOST}.0011.jpg`;

// Goes through the triggers, so the uses of the test before end too; otherwise its messages would
// still hold the shared picture.
beforeEach(() => withDb((db) => db.execute("DELETE FROM messages")));
afterEach(() => {
  setFault("files.remove", null);
  vi.useRealTimers();
});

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
  // Its end at 2 is long past, so the next `deleteExpiredMessages` takes it.
  await saveMessage(message("for a minute", "carl", { mediaUri: PICTURE, expiresAt: 2 }));
  // sent back by someone who wants it gone, in words of his own
  const sentBack = [{ type: "image", uri: `blob:picture:other:other:other:${HOST}` }] as const;
  await received("sent back", "ben", { attachments: [...sentBack] });

  expect(await setRemoteMessageDeleted("sent back", "ben", "ben")).toBe(true);
  await deleteExpiredMessages();
  await deleteContactMessages("ana");
  expect(await pictureExists()).toEqual([true, true]);
  // The last message that shows it: the opened copy in the cache goes along with the kept file.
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
  // Without `media_uses_changed` the uses count as incomplete, and the next opening reads the
  // messages again. Were that trigger left, the empty table would pass as complete.
  await withDb((db) =>
    db.execute(`DROP TRIGGER media_uses_deleted; DROP TRIGGER media_uses_changed;
      DROP TABLE media_uses`),
  );
  restartDb();

  await setMessageDeleted("two");
  expect(await exists(photo)).toBe(true);
  await updateMessageMediaUri("one", PICTURE); // it has been uploaded
  await deleteExpiredMessages();
  expect(await exists(photo)).toBe(false);
});

test.each(["fail", "hang"] as const)(
  "a file whose deletion %ss is tried again after a while",
  async (fault) => {
    await write(KEPT);
    await received("picture", "ana", { mediaUri: PICTURE });
    setFault("files.remove", fault);
    // A deletion that hangs is given up after a time limit. Either way the file stays noted, with
    // the time of this try.
    await setMessageDeleted("picture");
    setFault("files.remove", null);
    await deleteExpiredMessages(); // as every second
    expect(await exists(KEPT)).toBe(true);
    // Only the date is faked, as the time limits need timers that run. 60 seconds are just enough
    // for another try.
    vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 60_000 });
    await deleteExpiredMessages();
    expect(await exists(KEPT)).toBe(false);
  },
);

test("a picture that another profile shows stays until that lets go of it", async () => {
  await write(KEPT);
  await received("here", "ana", { mediaUri: PICTURE });
  setActiveDbSlot("other");
  await received("there", "ana", { mediaUri: PICTURE });
  setActiveDbSlot("self");
  // This profile forgets the file, since `other` still shows it; from here on its deletion is up
  // to that one.
  await setMessageDeleted("here");
  expect(await exists(KEPT)).toBe(true);
  setActiveDbSlot("other");
  await deleteContactMessages("ana");
  expect(await exists(KEPT)).toBe(false);
  setActiveDbSlot("self");
});

/** Which wrote down less. */
const leaveToOlderVersion = () =>
  withDb((db) =>
    db.execute(`DROP TRIGGER media_uses_deleted; DROP TRIGGER media_uses_changed;
      DROP TABLE media_uses; DROP TABLE left_media`),
  );

test.each([
  ["", async () => {}],
  [", also after an older version had it open", leaveToOlderVersion],
])("a deleted profile leaves no picture but those that another one shows%s", async (_, leave) => {
  const own = `${mediaDirectory()}own.enc`;
  await Promise.all([write(KEPT), write(own)]);
  await received("here", "ana", { mediaUri: PICTURE });
  setActiveDbSlot("gone");
  await received("shared", "ana", { mediaUri: PICTURE });
  await received("own", "ana", { mediaUri: "blob:own:key:nonce" });
  // Runs while `gone` is the active slot, so it is that profile's tables that are missing when its
  // files are taken over.
  await leave();
  setActiveDbSlot("self");
  // Comes before the slot is deleted, because what the profile showed is written in its own
  // database.
  await takeOverMedia("gone");
  await deleteExpiredMessages(); // not before it has gone
  expect([await exists(KEPT), await exists(own)]).toEqual([true, true]);
  await deleteIdentitySlot("gone");
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 60_000 });
  await deleteExpiredMessages();
  expect([await exists(KEPT), await exists(own)]).toEqual([true, false]);
});

test("what was uploaded for a message that has been deleted meanwhile goes as well", async () => {
  await saveMessage(message("taken back", "ana", { mediaUri: "cache:picked.jpg" }));
  await setMessageDeleted("taken back");
  await write(KEPT);
  // The deleted message doesn't take the reference, as the last check shows, so the file has to be
  // noted as left without a message ever having shown it.
  await updateMessageMediaUri("taken back", PICTURE);
  await deleteExpiredMessages();
  expect(await exists(KEPT)).toBe(false);
  expect(await getMessage("taken back")).toMatchObject({ deleted: true, mediaUri: null });
});
