/*
 * Checks signed manifests and converts channels between three forms: the manifest, the entry held
 * in memory and the meta stored in the database. The converters verify nothing themselves, so a
 * manifest from the relay has to pass verifiedManifestFor before it becomes an entry.
 */
import { deriveChannelId, parseAndVerifyManifest } from "@/crypto/channels";
import type { ChannelMeta, ChannelType } from "@/crypto/publicChannelStore";
import type { ChannelManifest } from "@/types/channel";
import { toB64, tryFromB64 } from "@/utils/encoding";
import type { ChannelDirectoryEntry, SubscribedChannel } from "./state";

/** In the order of their numbers in manifests. */
export const CHANNEL_TYPES: readonly ChannelType[] = ["open", "readonly", "moderated", "approval"];

/** A manifest may hold more. */
const MAX_NAME_LENGTH = 64;
/**
 * Both limits count UTF-16 units. A name of 63 letters and an emoji is cut to 64 units, then loses
 * the half emoji and ends up with 63.
 */
const MAX_DESCRIPTION_LENGTH = 280;

/** Never ends in half of an emoji. */
const firstOf = (text: string, length: number): string =>
  text.slice(0, length).replace(/[\ud800-\udbff]$/, "");

/**
 * 1 gives "readonly"; a number outside the list, such as 7, gives "open".
 */
export const manifestType = (index: number): ChannelType => CHANNEL_TYPES[index] ?? "open";

export const metaChannelType = (name: string): ChannelType =>
  CHANNEL_TYPES.find((type) => type === name) ?? "open";

export const metaAvatarHash = (hashB64: string | null): Uint8Array | null => tryFromB64(hashB64);

/**
 * Null unless the manifest is signed, and its id belongs to its key. Only a whole number is what the
 * signature says: others come to the same bytes.
 */
export function verifiedManifestFor(text: unknown, expectedId?: string): ChannelManifest | null {
  const manifest = parseAndVerifyManifest(text);
  if (!manifest || !Number.isSafeInteger(manifest.manifestSeq)) return null;
  const { channelId, channelEd25519Pub, salt } = manifest;
  const isExpected = expectedId === undefined || expectedId === channelId;
  // The signature only shows that the manifest's own key signed it. Deriving the id again from key
  // and salt ties that key to the channel. With an expectedId, a valid manifest of another channel
  // is turned down too.
  return isExpected && deriveChannelId(channelEd25519Pub, salt) === channelId ? manifest : null;
}

export const listedEntryOf = (manifest: ChannelManifest): ChannelDirectoryEntry => ({
  channelId: manifest.channelId,
  name: firstOf(manifest.name, MAX_NAME_LENGTH),
  description: firstOf(manifest.description, MAX_DESCRIPTION_LENGTH),
  channelType: manifestType(manifest.channelType),
  avatarHash: manifest.avatarHash,
});

/**
 * A manifest doesn't say whose phone it is on, so the caller has to tell whether the channel is
 * owned.
 */
export const entryOf = (manifest: ChannelManifest, owned: boolean): SubscribedChannel => ({
  ...listedEntryOf(manifest),
  owned,
  channelEd25519PubB64: toB64(manifest.channelEd25519Pub),
});

export const toChannelMeta = (channel: SubscribedChannel): ChannelMeta => ({
  name: channel.name,
  description: channel.description,
  channelType: channel.channelType,
  avatarHash: channel.avatarHash && toB64(channel.avatarHash),
  channelEd25519PubB64: channel.channelEd25519PubB64,
});

/**
 * The way back from toChannelMeta. Id and ownership aren't part of the meta and come from the
 * caller; an unknown stored type is read as "open".
 */
export const entryOfMeta = (
  channelId: string,
  meta: ChannelMeta,
  owned: boolean,
): SubscribedChannel => ({
  channelId,
  name: meta.name,
  description: meta.description,
  channelType: metaChannelType(meta.channelType),
  owned,
  avatarHash: metaAvatarHash(meta.avatarHash),
  channelEd25519PubB64: meta.channelEd25519PubB64,
});
