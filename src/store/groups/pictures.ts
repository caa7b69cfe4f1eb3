import { files } from "@/platform/files";
import { toDataUri } from "@/platform/files/avatarData";
import { isDuress } from "../shownData";

const MAX_EXTENSION_LENGTH = 4;

function extensionOf(uri: string): string {
  const dotAt = uri.lastIndexOf(".");
  const extension = uri.slice(dotAt + 1).toLowerCase();
  return dotAt >= 0 && extension.length <= MAX_EXTENSION_LENGTH ? extension : "jpg";
}

/** Copies a picked picture to where the app keeps it. Gives its old address when that fails. */
export async function keepGroupPicture(groupId: string, uri: string): Promise<string> {
  if (!/^(file|content):\/\//.test(uri)) return uri;
  if (isDuress()) return (await toDataUri(uri)) ?? uri; // the decoy keeps no files
  // A name of its own for each: what has been drawn under an address stays in memory.
  const name = `group_${groupId}_avatar_${Date.now()}.${extensionOf(uri)}`;
  const kept = `${files.documentDirectory}avatars/${name}`;
  return files.copy(uri, kept).then(
    () => kept,
    () => uri,
  );
}
