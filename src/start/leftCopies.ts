import { withoutDecoyFiles } from "@/db/decoyData";
import { findUnneededStaged, findUnshownMedia, listStagedFiles } from "@/db/local";
import { files } from "@/platform/files";

/**
 * What was picked, recorded or edited lies in the cache until it is sent or discarded. An app that
 * was ended before that has left it there.
 */

/** Ours, and those of the packages that pick, record and edit. */
const FOLDERS = [
  "picked",
  "pictures",
  "ImagePicker",
  "ImageManipulator",
  "DocumentPicker",
  "Audio",
];
const LOOSE = /^(edited_|gif_|recording-|viewonce_[0-9a-f-]{36}\.|ReactNative-snapshot-image)/;

async function findCopies(): Promise<string[]> {
  const { cacheDirectory: cache } = files;
  const loose = (await files.list(cache)).filter((name) => LOOSE.test(name));
  const inFolders = FOLDERS.map(async (folder) =>
    (await files.list(`${cache}${folder}`)).map((name) => `${folder}/${name}`),
  );
  return [...loose, ...(await Promise.all(inFolders)).flat()].map((name) => cache + name);
}

/**
 * To be called before anybody can pick something new. Those of messages that still have to be sent,
 * or that the decoy shows, stay, and so does everything when that can't be told.
 */
export async function removeLeftCopies(whenStorageIsReady: Promise<unknown>): Promise<void> {
  const [copies, staged] = await Promise.all([findCopies(), listStagedFiles()]);
  await whenStorageIsReady;
  const remove = async (left: Promise<string[]>) =>
    Promise.allSettled((await left).map(files.remove));
  await Promise.allSettled([
    copies.length > 0 && remove(findUnshownMedia(copies).then(withoutDecoyFiles)),
    staged.length > 0 && remove(findUnneededStaged(staged)),
  ]);
}
