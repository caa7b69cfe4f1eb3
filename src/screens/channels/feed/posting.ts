import {
  deletePersistedMedia,
  encryptAndUploadMedia,
  parseBlobUri,
  resolveMedia,
} from "@/crypto/media";
import { sha256 } from "@/crypto/primitives";
import { randomUuid } from "@/crypto/uuid";
import { guardProfile } from "@/db/local";
import { torDownloadTo } from "@/net/torImages";
import { files } from "@/platform/files";
import { useChannels } from "@/store/channels";
import type { PostPicture, VoiceNote } from "@/store/channels/unposted";
import { useIdentity } from "@/store/identity";
import { useScheduledMessages } from "@/store/scheduledMessages";
import { ifStillShown } from "@/store/shownData";
import type { ChannelPostMedia, FeedPost } from "@/types/feed";
import { toB64, utf8 } from "@/utils/encoding";
import { WordedError } from "@/utils/wordedError";
import { orTell } from "../alerts";

const MAX_GIF_BYTES = 10 << 20;
const removeQuietly = (file: string): Promise<void> => files.remove(file).catch(() => {});

type Upload = () => Promise<ChannelPostMedia>;

/** Says what went wrong. True: the post stands in the channel. */
async function uploadAndPost(
  upload: Upload | undefined,
  post: (media?: ChannelPostMedia) => Promise<unknown>,
): Promise<boolean> {
  let media: ChannelPostMedia | undefined;
  const postNow = ifStillShown(() => post(media));
  const isPosted = await orTell("channels.postFailed", async () => {
    media = await upload?.();
    return postNow();
  });
  if (media && !isPosted) void deletePersistedMedia(media.uri); // the next try uploads it anew
  return isPosted;
}

/** With the same `draftId` it never appears twice, though its media are uploaded anew for each try. */
async function send(
  channelId: string,
  draftId: string,
  text: string,
  upload?: Upload,
): Promise<boolean> {
  const { identity, displayName } = useIdentity.getState();
  if (!identity) return false;
  return uploadAndPost(upload, (media) => {
    const { sendPost } = useChannels.getState();
    return sendPost(channelId, text, identity, displayName, media, draftId);
  });
}

async function uploadAgain(media: ChannelPostMedia): Promise<ChannelPostMedia> {
  const checkProfile = guardProfile(); // the next one may have another relay
  const file = await resolveMedia(media.uri);
  checkProfile();
  if (!file) throw new Error("media_missing");
  return { ...media, uri: await encryptAndUploadMedia(file) };
}

/** What has lost a post may have lost its picture as well. */
export async function sendLostAgain(channelId: string, post: FeedPost): Promise<void> {
  const { identity } = useIdentity.getState();
  if (!identity) return;
  const { media } = post;
  const upload = media && parseBlobUri(media.uri) ? () => uploadAgain(media) : undefined;
  await uploadAndPost(upload, (uploaded) =>
    useChannels.getState().sendAgain(channelId, { ...post, media: uploaded ?? media }, identity),
  );
}

/** `draftId` is for all tries of one draft. Once it was changed, it is another post. */
export const postText = (
  channelId: string,
  draftId: string,
  text: string,
  image: PostPicture | null,
): Promise<boolean> =>
  send(
    channelId,
    toB64(sha256(utf8(JSON.stringify([draftId, text, image?.path])))),
    text,
    image
      ? async () => {
          const uri = await encryptAndUploadMedia(image.path, "image/jpeg");
          return { kind: "image", uri, mime: "image/jpeg", w: image.w, h: image.h };
        }
      : undefined,
  );

export const postSticker = (channelId: string, draftId: string, token: string): Promise<boolean> =>
  send(channelId, draftId, token);

/** The picture is uploaded when the time has come, and belongs to the scheduled post until then. */
export const postLater = (
  channelId: string,
  body: string,
  image: PostPicture | null,
  sendAt: number,
): Promise<void> =>
  useScheduledMessages.getState().scheduleChannelPost({
    channelId,
    body,
    sendAt,
    options: image
      ? {
          media: { kind: "image", mime: "image/jpeg", path: image.path, w: image.w, h: image.h },
        }
      : undefined,
  });

/** `tooBig` is what the user reads about a GIF that is. */
export const postGif = (
  channelId: string,
  draftId: string,
  url: string,
  tooBig: string,
): Promise<boolean> =>
  send(channelId, draftId, "", async () => {
    const file = `${files.cacheDirectory}gif_${randomUuid()}.gif`;
    try {
      if ((await torDownloadTo(url, file)) !== 200) throw new Error("gif_download_failed");
      if ((await files.info(file)).size > MAX_GIF_BYTES) throw new WordedError(tooBig);
      return {
        kind: "image",
        uri: await encryptAndUploadMedia(file, "image/gif"),
        mime: "image/gif",
      };
    } finally {
      await removeQuietly(file);
    }
  });

export const postVoice = (
  channelId: string,
  { id, file, durationMs }: Omit<VoiceNote, "isSending">,
): Promise<boolean> =>
  send(channelId, id, "", async () => {
    const uri = await encryptAndUploadMedia(file, "audio/m4a");
    return { kind: "audio", uri, mime: "audio/m4a", durationMs };
  });
