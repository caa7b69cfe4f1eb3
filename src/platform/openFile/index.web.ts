import { files } from "../files";
import type { CanOpenFiles, OpenDocument, OpenFile } from "./types";

/** Downloaded, never opened as a page: that would run as part of this one. */
export const openFile: OpenFile = async (uri, name) => {
  const link = document.createElement("a");
  link.href = await files.viewUri(uri);
  link.download = name;
  link.click();
};

export const openDocument: OpenDocument = (uri, name) => openFile(uri, name);

export const canOpenFiles: CanOpenFiles = async () => true;
