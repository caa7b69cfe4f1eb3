import { getDocumentAsync } from "expo-document-picker";
import {
  type ImagePickerAsset,
  type ImagePickerOptions,
  type ImagePickerResult,
  launchCameraAsync,
  launchImageLibraryAsync,
  requestCameraPermissionsAsync,
} from "expo-image-picker";
import { files } from "../files";
import { discardFiles } from "../files/discardFiles";
import { placeForPicked, refuseAbove } from "./picked";
import { type PickedFile, PickerDeniedError, type Pickers } from "./types";

export { PickerDeniedError } from "./types";

/** With less quality the picker makes another picture of each, for seconds. All are made small later. */
const PICTURE: ImagePickerOptions = { mediaTypes: "images", quality: 1, exif: false };
const VIDEO: ImagePickerOptions = { mediaTypes: "videos", exif: false };

/** The picker's own copy lies in a folder that it empties as it likes. */
async function takeAsset(asset: ImagePickerAsset): Promise<PickedFile> {
  const uri = placeForPicked(asset.fileName ?? asset.uri);
  await files.move(asset.uri, uri);
  return {
    uri,
    name: asset.fileName ?? undefined,
    mimeType: asset.mimeType,
    size: asset.fileSize,
    width: asset.width,
    height: asset.height,
    durationMs: asset.duration ?? undefined,
  };
}

const assetsOf = ({ assets }: ImagePickerResult): Promise<PickedFile[]> =>
  Promise.all((assets ?? []).map(takeAsset));

const first = async (result: ImagePickerResult): Promise<PickedFile | null> =>
  (await assetsOf(result))[0] ?? null;

export const pickers: Pickers = {
  async pickPictures(limit) {
    const several = { allowsMultipleSelection: true, orderedSelection: true };
    const options = { ...PICTURE, ...several, selectionLimit: limit };
    return (await assetsOf(await launchImageLibraryAsync(options))).slice(0, limit);
  },
  pickVideo: async () => first(await launchImageLibraryAsync(VIDEO)),
  async pickDocuments(maxBytes = Number.POSITIVE_INFINITY) {
    // The picker itself copies while the app stands still.
    const options = { multiple: true, copyToCacheDirectory: false };
    const assets = (await getDocumentAsync(options)).assets ?? [];
    refuseAbove(maxBytes, assets);
    const copies = await Promise.all(
      assets.map(async ({ uri, name, mimeType }) => {
        const copy = placeForPicked(name);
        await files.copy(uri, copy);
        return { uri: copy, name, mimeType, size: (await files.info(copy)).size };
      }),
    );
    try {
      refuseAbove(maxBytes, copies); // not every app tells the size of its files before
    } catch (error) {
      discardFiles(copies.map(({ uri }) => uri));
      throw error;
    }
    return copies;
  },
  /** Only the camera has to be allowed: in the system's gallery the user gives what is chosen. */
  async takePicture() {
    if (!(await requestCameraPermissionsAsync()).granted) throw new PickerDeniedError();
    return first(await launchCameraAsync(PICTURE));
  },
};
