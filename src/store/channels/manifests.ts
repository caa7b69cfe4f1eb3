import { getChannelManifest, saveChannelManifest } from "@/crypto/publicChannelStore";
import type { ChannelManifest } from "@/types/channel";
import { inTurn } from "@/utils/inTurn";
import { locks } from "@/utils/locks";
import { verifiedManifestFor } from "./entries";

/**
 * What holds for a channel when a relay hands out this manifest: an earlier one than the phone has
 * seen would undo what the owner has changed since. Null when no manifest passes the checks.
 */
export const newestManifest = (
  channelId: string,
  offered: unknown,
): Promise<ChannelManifest | null> =>
  inTurn(locks.manifestOf(channelId), async () => {
    const keptText = await getChannelManifest(channelId);
    const kept = verifiedManifestFor(keptText, channelId);
    const manifest = offered === keptText ? kept : verifiedManifestFor(offered, channelId);
    if (!manifest || (kept && kept.manifestSeq >= manifest.manifestSeq)) return kept;
    await saveChannelManifest(channelId, String(offered));
    return manifest;
  });
