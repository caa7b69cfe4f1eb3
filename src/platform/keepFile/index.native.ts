import { Directory, File } from "expo-file-system";
import { isRecord } from "@/utils/json";
import type { KeepFile } from "./types";

/** Of the package's classes, whose types here are those of its empty web version. */
interface NativeFile {
  bytes(): Promise<Uint8Array>;
  write(content: Uint8Array): Promise<void>;
  delete(): void;
}
interface NativeFolder {
  createFile(name: string, mimeType: string): NativeFile;
}

const CANCELLED = "ERR_PICKER_CANCELLED";

async function chooseFolder(): Promise<NativeFolder | null> {
  try {
    return (await Directory.pickDirectoryAsync()) as unknown as NativeFolder;
  } catch (error) {
    if (isRecord(error) && error.code === CANCELLED) return null;
    throw error;
  }
}

export const keepFile: KeepFile | null = async (uri, name, mimeType) => {
  const folder = await chooseFolder();
  if (!folder) return false;
  const content = await (new File(uri) as unknown as NativeFile).bytes();
  const copy = folder.createFile(name, mimeType);
  try {
    await copy.write(content);
  } catch (error) {
    copy.delete();
    throw error;
  }
  return true;
};
