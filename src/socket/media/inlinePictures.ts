import { files } from "@/platform/files";
import { pictures } from "@/platform/pictures";
import type { Message } from "@/types/message";
import { toB64 } from "@/utils/encoding";

type Media = Pick<Message, "type" | "mediaUri" | "attachments">;

const WIDTH = 480;
const QUALITY = 0.5;

/** As it is when it isn't a picture of this phone. */
async function inline(uri: string): Promise<string> {
  try {
    const small = await pictures.edit(uri, [{ resizeToWidth: WIDTH }], { quality: QUALITY });
    const content = toB64(await files.readBytes(small.uri));
    await Promise.all([small.uri, uri].map(files.remove));
    return `data:image/jpeg;base64,${content}`;
  } catch {
    return uri;
  }
}

/**
 * For the decoy, which keeps its messages in one item: small pictures that stand in the message itself.
 * Other files stay where they are, in the cache.
 */
export async function withInlinePictures<Draft extends Media>(draft: Draft): Promise<Draft> {
  const { type, mediaUri, attachments } = draft;
  const shown = attachments?.map(async (one) =>
    one.type === "image" ? { ...one, uri: await inline(one.uri) } : one,
  );
  return {
    ...draft,
    ...(type === "image" && mediaUri && { mediaUri: await inline(mediaUri) }),
    ...(shown && { attachments: await Promise.all(shown) }),
  };
}
