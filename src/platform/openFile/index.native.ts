import { File } from "expo-file-system";
import { getContentUriAsync } from "expo-file-system/legacy";
import { isAvailableAsync, shareAsync } from "expo-sharing";
import type { CanOpenFiles, OpenDocument, OpenFile } from "./types";

export const openFile: OpenFile = (uri, name, { mimeType, title = name } = {}) =>
  shareAsync(uri, { mimeType, dialogTitle: title });

export const openDocument: OpenDocument = async (uri, name) => {
  try {
    // The package finds no kind for a path with a blank in it, and without a kind no app.
    await new File(await getContentUriAsync(uri)).preview();
  } catch {
    await openFile(uri, name);
  }
};

export const canOpenFiles: CanOpenFiles = isAvailableAsync;
