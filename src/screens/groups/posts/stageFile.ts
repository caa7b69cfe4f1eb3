/*
 * Lets the user pick a file and moves it into the staging folder of scheduled posts, under a fresh
 * name. From then on the caller owns the file at `path` and has to discard it if it isn't posted.
 */
import { randomUuid } from "@/crypto/uuid";
import { files } from "@/platform/files";
import { discardFiles } from "@/platform/files/discardFiles";
import { pickFiles } from "@/screens/media/pickFiles";
import { stagingFolder } from "@/store/scheduledMessages/posts";
import { extensionOf } from "./draft";

/** A copy of a file that the user chooses. Null when there is none to post. */
export async function stageFile(): Promise<{ path: string; name: string } | null> {
  // A post takes one file, so any others that were picked are discarded at once.
  const [picked, ...others] = await pickFiles();
  discardFiles(others.map(({ uri }) => uri));
  if (!picked) return null;
  const { uri } = picked;
  const name = picked.name || uri.split("/").at(-1) || "archivo";
  // The random part keeps two files of the same name apart; the real name travels in `name`.
  const path = `${stagingFolder("scheduledposts")}post_${randomUuid()}.${extensionOf(name)}`;
  try {
    await files.move(uri, path);
  } catch (error) {
    // Nobody else knows of the picked file once this throws.
    discardFiles([uri]);
    throw error;
  }
  return { path, name };
}
