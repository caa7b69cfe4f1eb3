import { getActiveDbSlot } from "@/db/local";
import { files } from "@/platform/files";
import { discardFiles } from "@/platform/files/discardFiles";
import { pickers } from "@/platform/pickers";
import type { PickedFile } from "@/platform/pickers/types";
import { useMessages } from "@/store/messages";
import { isDuress, rememberShownData } from "@/store/shownData";
import { HOUR_MS } from "@/utils/durations";
import { isNumber, isText, parseRecord } from "@/utils/json";
import { ss } from "@/utils/secureStore";
import { stripExif } from "./stripExif";

/**
 * Android may end the app while the system's camera is open. Nobody hears of the photo then, but it lies
 * where the camera was told to put it, and a note says for which chat it is.
 */
const NOTE = "orvel.camera.v1";
/** The photo lies there as it was taken, so it doesn't wait for long. */
const MAX_WAIT_MS = HOUR_MS;

/** The picker's own. */
export const photoFolder = (): string => `${files.cacheDirectory}ImagePicker/`;

/** To be called within `withPickingGuard`. */
export async function takePhotoFor(chatId: string): Promise<PickedFile | null> {
  if (isDuress()) return pickers.takePicture();
  const others = await files.list(photoFolder()).catch(() => []); // left by pickers that have failed
  const note = JSON.stringify({ slot: getActiveDbSlot(), chatId, others, openedAt: Date.now() });
  const noting = ss.set(NOTE, note).catch(() => {}); // the camera doesn't wait for it
  try {
    return await pickers.takePicture();
  } finally {
    void noting.then(() => ss.delete(NOTE)).catch(() => {});
  }
}

/** In doubt it is: what is left goes at a later start. */
export async function isPhotoAwaited(): Promise<boolean> {
  try {
    const { openedAt } = parseRecord(await ss.get(NOTE)) ?? {};
    return isNumber(openedAt) && Math.abs(Date.now() - openedAt) < MAX_WAIT_MS;
  } catch {
    return true;
  }
}

/** Only once: a photo that can't be read is given up. */
async function findAwaited(): Promise<{ chatId: string; photo: string } | null> {
  const names = await files.list(photoFolder());
  if (names.length === 0) return null;
  const { slot, chatId, others } = parseRecord(await ss.get(NOTE)) ?? {};
  if (!isText(chatId) || !Array.isArray(others)) return null;
  await ss.delete(NOTE);
  const uris = names.filter((name) => !others.includes(name)).map((name) => photoFolder() + name);
  const sizes = await Promise.all(uris.map(async (uri) => (await files.info(uri)).size));
  const largest = Math.max(...sizes); // beside the photo may lie a copy that wasn't finished
  const photo = uris[sizes.indexOf(largest)];
  const isWanted = largest > 0 && slot === getActiveDbSlot() && !isDuress();
  discardFiles(uris.filter((uri) => !isWanted || uri !== photo));
  return isWanted && photo ? { chatId, photo } : null;
}

/**
 * A photo for which the app was ended waits in its chat, as if it had just been taken. In the decoy, and
 * in another profile, it is deleted. To be called once the app is unlocked.
 */
export async function recoverPhoto(): Promise<void> {
  const isStillShown = rememberShownData();
  const awaited = await findAwaited();
  if (!awaited) return;
  const { chatId, photo } = awaited;
  try {
    const uri = await stripExif(photo);
    if (isStillShown()) useMessages.getState().setPendingMedia(chatId, uri);
    else discardFiles([uri]);
  } finally {
    discardFiles([photo]);
  }
}
