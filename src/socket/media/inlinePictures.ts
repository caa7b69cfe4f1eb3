import { files } from "@/platform/files";
import { pictures } from "@/platform/pictures";
import type { Message } from "@/types/message";
import { equalBytes, toB64, utf8 } from "@/utils/encoding";

type Media = Pick<Message, "type" | "mediaUri" | "attachments">;

const WIDTH = 480;
const QUALITY = 0.5;

const GIF_START = utf8("GIF8");

async function isGif(uri: string): Promise<boolean> {
  const start = await files.readBytes(uri, 0, GIF_START.length).catch(() => new Uint8Array());
  return equalBytes(start, GIF_START);
}

/** As it is when it isn't a picture of this phone, or moves. */
async function inline(uri: string): Promise<string> {
  try {
    if (await isGif(uri)) return uri;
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
