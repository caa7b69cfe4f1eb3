import { uploadFileToRelay } from "@/crypto/media";
import { nacl, sha256 } from "@/crypto/primitives";
import { homeRelayBaseUrl } from "@/net/homeRelay";
import { fetchPowChallengeAt, solvePoW } from "@/net/proofOfWork";
import { withoutTrailingSlash } from "@/net/relay";
import { torDownloadTo } from "@/net/torImages";
import { files } from "@/platform/files";
import { sharedWork } from "@/utils/sharedWork";
import { channelAvatarUrl } from "./publicChannels";

/**
 * Pictures of channels. They are public, and lie on the phone as they are; one is kept only when it
 * is the picture that the channel's manifest names.
 */

const HASH_BYTES = 32;
/** Relays take no larger ones. */
const MAX_BYTES = 1 << 20;

const shareDownload = sharedWork<string | null>();
/** Channels for which what is being downloaded isn't the picture any more. */
const evicted = new Set<string>();

const fileOf = (channelId: string): string =>
  `${files.documentDirectory}channel_avatars/${channelId.replace(/[/+=]/g, "_")}.jpg`;

/** Gives the blob's id, for `setChannelAvatar`. */
export async function uploadAvatarBlob(file: string): Promise<string> {
  const relay = withoutTrailingSlash(homeRelayBaseUrl());
  const { challenge, difficulty } = await fetchPowChallengeAt(`${relay}/blob/challenge`);
  const nonce = await solvePoW(challenge, difficulty);
  const proof = `powChallenge=${encodeURIComponent(challenge)}&powNonce=${encodeURIComponent(nonce)}`;
  const answer = await uploadFileToRelay(`${relay}/blob/upload?${proof}`, file);
  if (!answer) throw new Error("avatar_upload_transport_unavailable");
  if (answer.status !== 200) throw new Error(`avatar_upload_http_${answer.status}`);
  return JSON.parse(answer.body).id;
}

export const hashLocalFile = async (file: string): Promise<Uint8Array> =>
  sha256(await files.readBytes(file));

async function download(channelId: string, expectedHash: Uint8Array): Promise<string | null> {
  evicted.delete(channelId);
  const file = fileOf(channelId);
  const part = `${file}.tmp`;
  try {
    const isThere = (await torDownloadTo(channelAvatarUrl(channelId), part, MAX_BYTES)) === 200;
    const isRight = isThere && nacl.verify(await hashLocalFile(part), expectedHash);
    if (isRight && !evicted.has(channelId)) {
      await files.remove(file).catch(() => {});
      await files.move(part, file);
      return file;
    }
  } catch {}
  await files.remove(part).catch(() => {});
  return null;
}

/** The local file; null when there is none. Never fails. */
export async function resolveChannelAvatar(
  channelId: string,
  expectedHash: Uint8Array | null | undefined,
): Promise<string | null> {
  if (expectedHash?.length !== HASH_BYTES) return null;
  const file = fileOf(channelId);
  const kept = await files.info(file).catch(() => null);
  if (kept?.exists && kept.size > 0) return file;
  return shareDownload(channelId, () => download(channelId, expectedHash));
}

/** The next resolve fetches it anew. */
export async function evictChannelAvatar(channelId: string): Promise<void> {
  evicted.add(channelId);
  await files.remove(fileOf(channelId)).catch(() => {});
}

export async function cacheLocalAvatar(channelId: string, file: string): Promise<string> {
  const kept = fileOf(channelId);
  await files.remove(kept).catch(() => {});
  await files.copy(file, kept);
  return kept;
}
