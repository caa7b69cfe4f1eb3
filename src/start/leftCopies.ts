import { withoutDecoyFiles } from "@/db/decoyData";
import { findUnneededStaged, findUnshownMedia } from "@/db/local";
import { files } from "@/platform/files";
import { isPhotoAwaited, photoFolder } from "@/screens/media/awaitedPhoto";
import { mediaDirectory, UNSENT_PREFIX } from "@/utils/mediaPaths";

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

/** For what is to be posted later. */
const STAGING_FOLDERS = ["scheduledposts", "channelposts"];

async function listFolders(parent: string, folders: readonly string[]): Promise<string[]> {
  const lists = folders.map(async (folder) =>
    (await files.list(parent + folder)).map((name) => `${parent}${folder}/${name}`),
  );
  return (await Promise.all(lists)).flat();
}

async function findCopies(): Promise<string[]> {
  const { cacheDirectory: cache } = files;
  const loose = (await files.list(cache)).filter((name) => LOOSE.test(name));
  const unsent = (await files.list(mediaDirectory())).filter((name) =>
    name.startsWith(UNSENT_PREFIX),
  );
  const copies = [
    ...loose.map((name) => cache + name),
    ...(await listFolders(cache, FOLDERS)),
    ...unsent.map((name) => mediaDirectory() + name),
  ];
  const isPhoto = (uri: string) => uri.startsWith(photoFolder());
  const staysForNow = copies.some(isPhoto) && (await isPhotoAwaited());
  return staysForNow ? copies.filter((uri) => !isPhoto(uri)) : copies;
}

/**
 * To be called before anybody can pick something new. Those of messages that still have to be sent,
 * or that the decoy shows, stay, and so does everything when that can't be told.
 */
export async function removeLeftCopies(whenStorageIsReady: Promise<unknown>): Promise<void> {
  const [copies, staged] = await Promise.all([
    findCopies(),
    listFolders(files.documentDirectory, STAGING_FOLDERS),
  ]);
  await whenStorageIsReady;
  const remove = async (left: Promise<string[]>) =>
    Promise.allSettled((await left).map(files.remove));
  await Promise.allSettled([
    copies.length > 0 && remove(findUnshownMedia(copies).then(withoutDecoyFiles)),
    staged.length > 0 && remove(findUnneededStaged(staged)),
  ]);
}
