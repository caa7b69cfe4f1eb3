/*
 * Changes a channel's manifest on the server, and separately its entry on this phone; neither
 * calls the other. A revision fetches the manifest, lets the caller alter it, signs it under the
 * next number and uploads it. Failed requests come back as words, so callers must tell a string
 * from a manifest.
 */
import { getPublicChannelManifest, updatePublicChannelManifest } from "@/api/publicChannels";
import { serializeSignedManifest, signManifest } from "@/crypto/channels";
import { saveChannelMeta } from "@/crypto/publicChannelStore";
import type { ChannelManifest } from "@/types/channel";
import { isText } from "@/utils/json";
import { toChannelMeta } from "./entries";
import { guardSteps } from "./guards";
import { newestManifest } from "./manifests";
import { wordOf } from "./results";
import type { ChannelsStore, SubscribedChannel } from "./state";

/**
 * Changes the newest manifest, and signs it anew. Gives the new one, or the word for what
 * went wrong; `revise` can give such a word too.
 */
export async function publishRevision(
  channelId: string,
  secret: Uint8Array,
  revise: (manifest: ChannelManifest) => ChannelManifest | string,
): Promise<ChannelManifest | string> {
  const step = guardSteps();
  let present: ChannelManifest | null;
  try {
    const answer = await step(getPublicChannelManifest(channelId));
    present = await step(newestManifest(channelId, answer?.signed_manifest_blob));
  } catch (error) {
    return wordOf(error, "manifest_fetch_failed");
  }
  // Without a usable manifest `revise` isn't called, and nothing is signed or sent.
  const revised = present ? revise(present) : "bad_manifest";
  if (isText(revised)) return revised;
  // Raised before signing, as the signature is made over this object: 4 becomes 5 if `revise`
  // leaves the number alone.
  const manifest = { ...revised, manifestSeq: revised.manifestSeq + 1 };
  try {
    const signed = serializeSignedManifest(manifest, signManifest(manifest, secret));
    await step(updatePublicChannelManifest(channelId, signed));
    // The server has taken the update by now, so a failure of this call alone isn't reported as
    // one.
    await step(newestManifest(channelId, signed).catch(() => null)); // it comes with the next start
    return manifest;
  } catch (error) {
    return wordOf(error, "update_failed");
  }
}

/** On this phone. */
export function changeEntry(
  { getState, setState }: ChannelsStore,
  channelId: string,
  fields: Partial<SubscribedChannel>,
): void {
  setState(({ subscribed }) => ({
    subscribed: subscribed.map((one) =>
      one.channelId === channelId ? { ...one, ...fields } : one,
    ),
  }));
  // Read after the change, so that the new fields are saved; a channel that isn't listed saves
  // nothing.
  const changed = getState().subscribed.find((one) => one.channelId === channelId);
  if (changed) void saveChannelMeta(channelId, toChannelMeta(changed)).catch(() => {});
}
