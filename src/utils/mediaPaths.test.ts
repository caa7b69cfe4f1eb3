/*
 * Tests how media references are stored, made absolute again and used for deleting files. Each
 * deletion test starts with files that must survive, then checks on disk what is gone and what is
 * still there. The references that try to leave the media folders matter most, because a reference
 * can come from a peer.
 */
import { beforeEach, expect, test } from "vitest";
import { files } from "@/platform/files";
import { deleteMediaFilesFor, toAbsoluteMediaUri, toRelativeMediaPath } from "./mediaPaths";

const documents = files.documentDirectory;
const cache = files.cacheDirectory;

// Each row holds an address, its stored form and what that becomes when read. Addresses from
// another install's folders end up in this one's; those outside known folders stay as they are.
test.each([
  [`${documents}media/a.jpg`, "doc:media/a.jpg", `${documents}media/a.jpg`],
  [`${cache}b.mp4`, "cache:b.mp4", `${cache}b.mp4`],
  ["file:///old/Documents/media/c.jpg", "doc:media/c.jpg", `${documents}media/c.jpg`],
  ["file:///old/Library/Caches/d.jpg", "cache:d.jpg", `${cache}d.jpg`],
  ["file:///sdcard/e.jpg", "file:///sdcard/e.jpg", "file:///sdcard/e.jpg"],
  ["content://media/1", "content://media/1", "content://media/1"],
  ["blob:id:key:nonce", "blob:id:key:nonce", "blob:id:key:nonce"],
  [null, "", ""],
])("%s is stored as %s", (uri, stored, absolute) => {
  expect(toRelativeMediaPath(uri)).toBe(stored);
  expect(toAbsoluteMediaUri(stored)).toBe(absolute);
});

const KEPT = ["SQLite/corvane.db", "avatars/me.jpg", "media/blob2.enc"];

// Written anew each time, so a file that one test wrongly deletes can't make the next one fail.
beforeEach(async () => {
  for (const name of KEPT) await files.writeBytes(documents + name, new Uint8Array(1));
  await files.writeBytes(`${cache}dec_blob2.jpg`, new Uint8Array(1));
});

const exists = async (uri: string) => (await files.info(uri)).exists;

test("deletes the media of the references, once each, and nothing else", async () => {
  const gone = [
    `${documents}media/photo 1.jpg`,
    `${documents}media/blob1.enc`,
    `${cache}dec_blob1.jpg`,
    `${cache}dec_blob1.mp4`,
    `${cache}picked/x.jpg`,
  ];
  for (const uri of gone) await files.writeBytes(uri, new Uint8Array(1));
  // The escaped name has to reach the file that was written with a plain space.
  const photo = "doc:media/photo%201.jpg";
  // The blob reference has to take its encrypted file along with both decrypted copies, whatever
  // their extension.
  await deleteMediaFilesFor([photo, photo, "blob:blob1:key:nonce", "cache:picked/x.jpg"]);
  for (const uri of gone) expect(await exists(uri), uri).toBe(false);
  for (const name of KEPT) expect(await exists(documents + name), name).toBe(true);
  expect(await exists(`${cache}dec_blob2.jpg`)).toBe(true);
});

// Escapes are undone until nothing changes: "%252e" becomes "%2e", then a dot. "doc:media" and
// "cache:" name a folder itself, which must not go either.
test.each([
  "doc:SQLite/corvane.db",
  "doc:media/../SQLite/corvane.db",
  "doc:media/%2e%2e/SQLite/corvane.db",
  "doc:media/%zz/%2e%2e/%2e%2e/SQLite/corvane.db",
  "doc:media/%252e%252e/SQLite/corvane.db",
  "doc:media/..%2f%2e%2e/documents/SQLite/corvane.db",
  "cache:../documents/SQLite/corvane.db",
  "doc:media",
  "doc:media/.",
  "doc:media/..#.jpg",
  "doc:",
  "cache:",
  `${documents}avatars/me.jpg`,
  `file:///old/Documents/SQLite/corvane.db`,
  "blob:../../SQLite/corvane:key:nonce",
])("a reference can't delete what isn't media: %s", async (reference) => {
  await deleteMediaFilesFor([reference]);
  for (const name of KEPT) expect(await exists(documents + name), name).toBe(true);
  expect(await exists(`${cache}dec_blob2.jpg`)).toBe(true);
});
