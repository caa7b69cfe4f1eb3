import { getContentUriAsync } from "expo-file-system/legacy";
import { startActivityAsync } from "expo-intent-launcher";
import { isAvailableAsync, shareAsync } from "expo-sharing";
import type { CanOpenFiles, OpenDocument, OpenFile } from "./types";

const MAY_READ = 1;

export const openFile: OpenFile = (uri, name, { mimeType, title = name } = {}) =>
  shareAsync(uri, { mimeType, dialogTitle: title });

export const openDocument: OpenDocument = async (uri, name) => {
  try {
    const data = await getContentUriAsync(uri); // it also tells the other app what kind of file it is
    await startActivityAsync("android.intent.action.VIEW", { data, flags: MAY_READ });
  } catch {
    await openFile(uri, name);
  }
};

export const canOpenFiles: CanOpenFiles = isAvailableAsync;
