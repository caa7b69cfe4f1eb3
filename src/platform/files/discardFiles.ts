import { files } from "./";

/** For copies that nobody needs any more. What can't be deleted now goes at the next start. */
export function discardFiles(uris: readonly string[]): void {
  for (const uri of uris) void files.remove(uri).catch(() => {});
}
