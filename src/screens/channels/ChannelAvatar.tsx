/*
 * Feeds the shared Avatar with a channel's picture, which useChannelAvatar finds by id and hash.
 * The id also serves as the seed, so channels of the same name don't share one.
 */
import { Avatar } from "@/components/Avatar";
import type { ThemePalette } from "@/theme";
import { useChannelAvatar } from "./useChannelAvatar";

interface ChannelAvatarProps {
  t: ThemePalette;
  channel: { channelId: string; name: string; avatarHash: Uint8Array | null };
  size: number;
}

/** Its picture, or the pattern of its id. */
export function ChannelAvatar({ t, channel, size }: ChannelAvatarProps) {
  const { channelId, name, avatarHash } = channel;
  const photoUri = useChannelAvatar(channelId, avatarHash);
  return <Avatar t={t} size={size} name={name} seed={channelId} photoUri={photoUri} />;
}
