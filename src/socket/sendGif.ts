import { create } from "zustand";
import type { Identity } from "@/crypto/identity";
import { randomUuid } from "@/crypto/uuid";
import { runForProfile } from "@/db/profileWork";
import { torDownloadTo } from "@/net/torImages";
import { files } from "@/platform/files";
import { zeroTrustBlocks } from "@/store/contacts";
import { isDuress } from "@/store/shownData";
import { sendMedia } from "./sendMedia";

const MAX_GIF_BYTES = 10 * 1024 * 1024;

/** A file of its own for each, whatever the address ends with. Fails before there is a bubble. */
export async function fetchGif(url: string): Promise<string> {
  const file = `${files.cacheDirectory}gif_${randomUuid()}.gif`;
  try {
    if ((await torDownloadTo(url, file)) !== 200) throw new Error("gif_download_failed");
    if ((await files.info(file)).size > MAX_GIF_BYTES) throw new Error("gif_too_large");
    return file;
  } catch (error) {
    await files.remove(file).catch(() => {});
    throw error;
  }
}

/** How many are being fetched for each chat. Over Tor that takes a while. */
export const useGifFetches = create<Record<string, number>>(() => ({}));

async function whileCounted<T>(chatId: string, work: () => Promise<T>): Promise<T> {
  const add = (change: number) =>
    useGifFetches.setState((counts) => ({ [chatId]: (counts[chatId] ?? 0) + change }));
  add(1);
  try {
    return await work();
  } finally {
    add(-1);
  }
}

interface NewGif {
  identity: Identity;
  chatId: string;
  url: string;
}

/** Fetched through Tor, and sent as an encrypted picture. */
export async function sendGif({ identity, chatId, url }: NewGif): Promise<void> {
  if (zeroTrustBlocks(chatId)) throw new Error("zero_trust_blocked");
  const fetch = () => whileCounted(chatId, () => fetchGif(url));
  const mediaUri = await (isDuress() ? fetch() : runForProfile(identity.secretKey.slot, fetch));
  await sendMedia({ identity, chatId, draft: { type: "image", body: "", mediaUri } });
}
