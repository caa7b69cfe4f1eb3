/*
 * Lets the user choose through a file input or the camera dialog, and copies what was chosen into
 * the app's own files. A choice is first cut to the limit or checked for its size, and only then
 * read, because reading takes a whole file into memory. The public methods run inside `guarded`.
 */
import { guarded } from "../faults";
import { files } from "../files";
import { openCamera } from "./camera.web";
import { placeForPicked, refuseAbove } from "./picked";
import type { PickedFile, Pickers } from "./types";

export { PickerDeniedError } from "./types";

/** The browser's own window. Empty when it is closed without a choice. */
function choose(accept: string, multiple: boolean): Promise<File[]> {
  return new Promise((resolve) => {
    const input = Object.assign(document.createElement("input"), {
      type: "file",
      accept,
      multiple,
      hidden: true,
    });
    const finish = () => {
      input.remove();
      resolve([...(input.files ?? [])]);
    };
    input.addEventListener("change", finish);
    // Closing the window fires no "change": without this the promise would stay open forever.
    input.addEventListener("cancel", finish);
    document.body.append(input); // some browsers forget one that is nowhere
    input.click();
  });
}

async function sidesOf(picture: Blob): Promise<Pick<PickedFile, "width" | "height">> {
  const address = URL.createObjectURL(picture);
  const image = new Image();
  // Both outcomes resolve. After a failure `naturalWidth` is 0, and the picture is handed on
  // without sides.
  await new Promise((resolve) => {
    image.onload = resolve;
    image.onerror = resolve; // not a picture: whoever works with it will tell
    image.src = address;
  });
  // The address keeps the file's data alive until it is revoked, which may happen only once the
  // image has loaded.
  URL.revokeObjectURL(address);
  return image.naturalWidth ? { width: image.naturalWidth, height: image.naturalHeight } : {};
}

async function copy(file: File): Promise<PickedFile> {
  const uri = placeForPicked(file.name);
  await files.writeBytes(uri, new Uint8Array(await file.arrayBuffer()));
  const mimeType = file.type || undefined;
  const sides = file.type.startsWith("image/") ? await sidesOf(file) : {};
  return { uri, name: file.name, mimeType, size: file.size, ...sides };
}

async function copyAll(chosen: readonly File[]): Promise<PickedFile[]> {
  const copies: PickedFile[] = [];
  for (const file of chosen) copies.push(await copy(file)); // one after the other: each is in memory
  return copies;
}

/**
 * A cancelled window gives an empty list and a closed camera a null; both end here as null.
 */
const copyFirst = async ([file]: readonly (File | null)[]): Promise<PickedFile | null> =>
  file ? copy(file) : null;

export const pickers: Pickers = {
  // An input knows only one or several, no number. With a limit of 3, a fourth picture is cut off
  // here before it is read.
  pickPictures: (limit) =>
    guarded("pickers", "pickPictures", async () =>
      copyAll((await choose("image/*", limit > 1)).slice(0, limit)),
    ),
  pickVideo: () =>
    guarded("pickers", "pickVideo", async () => copyFirst(await choose("video/*", false))),
  pickDocuments: (maxBytes = Number.POSITIVE_INFINITY) =>
    guarded("pickers", "pickDocuments", async () => {
      const chosen = await choose("", true);
      // A `File` tells its size without being read.
      refuseAbove(maxBytes, chosen);
      return copyAll(chosen);
    }),
  takePicture: () => guarded("pickers", "takePicture", async () => copyFirst([await openCamera()])),
};
