import { toB64 } from "@/utils/encoding";
import { files } from "./";

/** The own avatar as payloads carry it: a file becomes a data URI, all else goes as it is. */
export async function toDataUri(avatar: string | null | undefined): Promise<string | null> {
  if (!avatar) return null;
  if (!/^(file|content):\/\//.test(avatar)) return avatar;
  try {
    return `data:image/jpeg;base64,${toB64(await files.readBytes(avatar))}`;
  } catch {
    return null;
  }
}
