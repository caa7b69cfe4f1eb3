import { isAvailableAsync, shareAsync } from "expo-sharing";
import type { CanOpenFiles, OpenFile } from "./types";

export const openFile: OpenFile = (uri, name, { mimeType, title = name } = {}) =>
  shareAsync(uri, { mimeType, dialogTitle: title });

export const canOpenFiles: CanOpenFiles = isAvailableAsync;
