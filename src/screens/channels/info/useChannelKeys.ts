/*
 * Reads the keys this phone holds for a channel and builds an invite link from them. The first
 * hook's result feeds the second, which gives no link until the keys are there.
 */
import { useEffect, useMemo, useState } from "react";
import { getChannelCapability, getChannelSigningKey } from "@/crypto/publicChannelStore";
import type { SubscribedChannel } from "@/store/channels";
import { isDuress } from "@/store/shownData";
import { buildInviteLink } from "@/utils/channelInvite";
import { tryFromB64 } from "@/utils/encoding";

interface ChannelKeys {
  channelId: string;
  /** Only on the owner's phone. */
  signingKey: Uint8Array | null;
  capability: Uint8Array | null;
}

/** What this phone holds of a channel's keys. Null until it has been read. */
export function useChannelKeys(channelId: string): ChannelKeys | null {
  const [keys, setKeys] = useState<ChannelKeys>();
  useEffect(() => {
    const none: ChannelKeys = { channelId, signingKey: null, capability: null };
    let isWanted = true;
    const read = async (): Promise<ChannelKeys> => {
      // Under duress the stored keys are not even read, and the page looks as it does on a phone
      // that holds none.
      if (isDuress()) return none;
      const signingKey = await getChannelSigningKey(channelId);
      const capability = await getChannelCapability(channelId);
      return { channelId, signingKey, capability };
    };
    // A failed read counts as holding no keys, so callers aren't left waiting on null.
    void read()
      .catch(() => none)
      .then((found) => isWanted && setKeys(found));
    return () => {
      isWanted = false;
    };
  }, [channelId]);
  // Just after a switch of channel the state still holds the previous one's keys. Comparing the
  // IDs keeps them from being used for the new channel.
  return keys?.channelId === channelId ? keys : null;
}

/** Null when this phone can let nobody in. */
export function useInviteLink(
  channel: SubscribedChannel | undefined,
  keys: ChannelKeys | null,
): string | null {
  const { signingKey = null, capability = null } = keys ?? {};
  return useMemo(() => {
    const { channelId, channelType, channelEd25519PubB64 } = channel ?? {};
    // The owner's public key is taken from byte 32 onwards of the signing key; others use the one
    // stored with the channel.
    const channelEd25519Pub = signingKey?.slice(32) ?? tryFromB64(channelEd25519PubB64, 32);
    if (!channelId || !capability || !channelEd25519Pub) return null;
    // The capability is required above even for an approval channel, but its link carries null
    // instead.
    const approvalGated = channelType === "approval";
    return buildInviteLink({
      channelId,
      channelEd25519Pub,
      capability: approvalGated ? null : capability,
      approvalGated,
    });
  }, [channel, signingKey, capability]);
}
