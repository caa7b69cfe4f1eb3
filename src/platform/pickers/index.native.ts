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
import { placeForPicked } from "./picked";
import { type PickedFile, PickerDeniedError, type Pickers } from "./types";

export { PickerDeniedError } from "./types";

const PICTURE: ImagePickerOptions = { mediaTypes: "images", quality: 0.85, exif: false };
const VIDEO: ImagePickerOptions = { mediaTypes: "videos", exif: false };

/** The pickers' own copies lie in folders that they empty as they like. */
async function take<Picked extends { uri: string }>(picked: Picked, name: string): Promise<Picked> {
  const uri = placeForPicked(name);
  await files.move(picked.uri, uri);
  return { ...picked, uri };
}

async function takeAsset(asset: ImagePickerAsset): Promise<PickedFile> {
  const { uri } = await take(asset, asset.fileName ?? asset.uri);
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

/** Only the camera has to be allowed: in the system's gallery the user gives what is chosen. */
async function useCamera(options: ImagePickerOptions): Promise<PickedFile | null> {
  if (!(await requestCameraPermissionsAsync()).granted) throw new PickerDeniedError();
  return first(await launchCameraAsync(options));
}

export const pickers: Pickers = {
  async pickPictures(limit) {
    const several = { allowsMultipleSelection: true, orderedSelection: true };
    const options = { ...PICTURE, ...several, selectionLimit: limit };
    return (await assetsOf(await launchImageLibraryAsync(options))).slice(0, limit);
  },
  pickVideo: async () => first(await launchImageLibraryAsync(VIDEO)),
  async pickDocuments() {
    const { assets } = await getDocumentAsync({ multiple: true, copyToCacheDirectory: true });
    return Promise.all(
      (assets ?? []).map(async (asset) => {
        const { uri, name, mimeType, size } = await take(asset, asset.name);
        return { uri, name, mimeType, size };
      }),
    );
  },
  takePicture: () => useCamera(PICTURE),
  takeVideo: (maxS) => useCamera({ ...VIDEO, videoMaxDuration: maxS }),
};
