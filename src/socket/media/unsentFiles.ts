import { randomUuid } from "@/crypto/uuid";
import { files } from "@/platform/files";
import { discardFiles } from "@/platform/files/discardFiles";
import type { Message } from "@/types/message";
import { mediaDirectory, UNSENT_PREFIX } from "@/utils/mediaPaths";

type Media = Pick<Message, "mediaUri" | "attachments">;

/** How all their addresses begin. */
const unsent = (): string => mediaDirectory() + UNSENT_PREFIX;

/** None that says something else in that folder. */
const extensionOf = (uri: string): string => /\.(?!part$|enc$)\w{1,8}$/.exec(uri)?.[0] ?? "";

async function keep(uri: string): Promise<string> {
  if (!uri.startsWith(files.cacheDirectory)) return uri;
  const kept = `${unsent()}${randomUuid()}${extensionOf(uri)}`;
  return files.move(uri, kept).then(
    () => kept,
    () => uri,
  );
}

/**
 * Until it has left, a message has the only copy of its files: they move out of the cache, which the
 * phone empties when it needs room.
 */
export async function withKeptFiles<Draft extends Media>(draft: Draft): Promise<Draft> {
  const { mediaUri, attachments } = draft;
  const kept = attachments?.map(async (one) => ({ ...one, uri: await keep(one.uri) }));
  return {
    ...draft,
    ...(mediaUri && { mediaUri: await keep(mediaUri) }),
    ...(kept && { attachments: await Promise.all(kept) }),
  };
}

/** For a message that couldn't be stored. */
export function discardKeptFiles({ mediaUri, attachments }: Media): void {
  const uris = [mediaUri ?? "", ...(attachments ?? []).map(({ uri }) => uri)];
  discardFiles(uris.filter((uri) => uri.startsWith(unsent())));
}
