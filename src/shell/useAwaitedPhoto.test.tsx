/*
 * Checks what becomes of a camera photo when the app is ended before the camera answers. Each test
 * builds that state behind the lock screen, then compares the files left in the photo folder and,
 * where someone unlocks, the pending media of the chats. Whether the photo reaches its chat or is
 * deleted depends on the PIN, the active database slot and the time that has passed.
 */
import { act, waitFor } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { setActiveDbSlot } from "@/db/local";
import { files } from "@/platform/files";
import { pickers } from "@/platform/pickers";
import { pictures } from "@/platform/pictures";
import { pause } from "@/platform/time/pause";
import { isPhotoAwaited, photoFolder, takePhotoFor } from "@/screens/media/awaitedPhoto";
import { removeLeftCopies } from "@/start/leftCopies";
import { useMessages } from "@/store/messages";
import { DECOY_PIN, PIN, renderLocked, unlock } from "../../test/lockedShell";
import { addPerson } from "../../test/renderScreen";

async function jpeg(width: number, height: number): Promise<Uint8Array> {
  const canvas = new OffscreenCanvas(width, height);
  canvas.getContext("2d")?.fillRect(0, 0, 1, 1);
  return new Uint8Array(await (await canvas.convertToBlob({ type: "image/jpeg" })).arrayBuffer());
}

const write = (name: string, bytes: Uint8Array) => files.writeBytes(photoFolder() + name, bytes);
const left = () => files.list(photoFolder());
const pending = () => useMessages.getState().pendingMediaUri;

/** The camera is open for the chat, and its answer never comes: the app is ended, and starts anew. */
async function endInCamera(chatId: string): Promise<void> {
  // Written before the camera is asked for, so it can't be the awaited photo. Recovery has to
  // leave it alone.
  await write("older.jpeg", await jpeg(500, 500));
  // A promise that never settles keeps takePhotoFor hanging here, which is why that call isn't
  // awaited.
  vi.spyOn(pickers, "takePicture").mockReturnValue(new Promise(() => {}));
  void takePhotoFor(chatId);
  // The photo may only appear once the wait for it is on record, as it would with a real camera.
  await vi.waitFor(async () => expect(await isPhotoAwaited()).toBe(true));
  const photo = await jpeg(80, 40);
  // The first 20 bytes alone are no readable picture: recovery must pass over this one and take
  // the whole file.
  await write("a_cut_copy.jpeg", photo.subarray(0, 20));
  await write("photo.jpeg", photo);
  // The clean-up of the next start runs while the photo is still awaited, and has to spare it.
  await removeLeftCopies(Promise.resolve());
}

beforeEach(() => void useMessages.setState({ pendingMediaUri: {} }));
afterEach(() => void vi.useRealTimers());

test("a photo for which the app was ended waits in its chat, once the app is unlocked", async () => {
  let chatId = "";
  await renderLocked(async () => {
    chatId = (await addPerson("Ben")).orvelId;
    await endInCamera(chatId);
  });
  await act(() => pause(500)); // were it looked for now, it would be found
  expect([await left(), pending()]).toEqual([expect.arrayContaining(["photo.jpeg"]), {}]);
  await unlock(PIN);
  await waitFor(() => expect(pending()).toHaveProperty(chatId));
  // The 80 by 40 picture arrives 16 times as large, its ratio of 2 to 1 kept.
  expect(await pictures.size(pending()[chatId] ?? "")).toEqual({ width: 1280, height: 640 });
  await waitFor(async () => expect(await left()).toEqual(["older.jpeg"]));
  // Nothing is awaited any more, so the same clean-up now takes the older file too.
  await removeLeftCopies(Promise.resolve());
  expect(await left()).toEqual([]);
});

test.each([
  ["the decoy", DECOY_PIN, "self"],
  ["another profile", PIN, "other"],
])("in %s it is deleted", async (_, pin, slot) => {
  await renderLocked(async () => {
    const { orvelId } = await addPerson("Ben");
    // The camera is asked for in one slot and the app is unlocked in another, so the photo must
    // not turn up there.
    setActiveDbSlot(slot);
    await endInCamera(orvelId);
    setActiveDbSlot("self");
  });
  await unlock(pin);
  await waitFor(async () => expect(await left()).toEqual(["older.jpeg"]));
  expect(pending()).toEqual({});
});

test("one for which nobody comes back is deleted by a later start", async () => {
  await renderLocked(() => endInCamera("chat"));
  // Two hours ahead. Only Date is faked, so real timers and file access go on working.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 2 * 3_600_000 });
  await removeLeftCopies(Promise.resolve());
  expect(await left()).toEqual([]);
});
