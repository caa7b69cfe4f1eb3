import { getContentUriAsync } from "expo-file-system/legacy";
import { startActivityAsync } from "expo-intent-launcher";
import { isAvailableAsync, shareAsync } from "expo-sharing";
import type { CanOpenFiles, OpenDocument, OpenFile } from "./types";

const MAY_READ = 0x1;
/** A task of its own that isn't listed: from "recent apps" it would open without the lock. */
const NEW_TASK = 0x10000000;
const MULTIPLE_TASK = 0x08000000;
const EXCLUDE_FROM_RECENTS = 0x00800000;
const VIEWER = MAY_READ | NEW_TASK | MULTIPLE_TASK | EXCLUDE_FROM_RECENTS;

export const openFile: OpenFile = (uri, name, { mimeType, title = name } = {}) =>
  shareAsync(uri, { mimeType, dialogTitle: title });

export const openDocument: OpenDocument = async (uri, name) => {
  try {
    const data = await getContentUriAsync(uri); // it also tells the other app what kind of file it is
    await startActivityAsync("android.intent.action.VIEW", { data, flags: VIEWER });
  } catch {
    await openFile(uri, name);
  }
};

export const canOpenFiles: CanOpenFiles = isAvailableAsync;
