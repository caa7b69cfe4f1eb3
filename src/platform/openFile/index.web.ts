import { files } from "../files";
import type { CanOpenFiles, OpenFile } from "./types";

/** Downloaded, never opened as a page: that would run as part of this one. */
export const openFile: OpenFile = async (uri, name) => {
  const link = document.createElement("a");
  link.href = await files.viewUri(uri);
  link.download = name;
  link.click();
};

export const canOpenFiles: CanOpenFiles = async () => true;
