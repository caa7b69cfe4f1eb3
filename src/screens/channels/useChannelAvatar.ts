import { useEffect, useMemo, useState } from "react";
import { resolveChannelAvatar } from "@/api/channelAvatars";
import { toB64 } from "@/utils/encoding";

/** The file of a channel's picture, once it is on the phone. */
export function useChannelAvatar(
  channelId: string,
  avatarHash: Uint8Array | null | undefined,
): string | null {
  const [found, setFound] = useState<{ channelId: string; file: string | null } | null>(null);
  const hashB64 = useMemo(() => avatarHash && toB64(avatarHash), [avatarHash]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the same hash can come as another array
  useEffect(() => {
    if (!avatarHash) return;
    let isWanted = true;
    void resolveChannelAvatar(channelId, avatarHash).then((file) => {
      if (isWanted) setFound({ channelId, file });
    });
    return () => {
      isWanted = false;
    };
  }, [channelId, hashB64]);
  return avatarHash && found?.channelId === channelId ? found.file : null;
}
