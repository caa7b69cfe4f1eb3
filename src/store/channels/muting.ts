/*
 * Keeps muted channels as a list in the preferences, where muting twice adds no second id.
 */
import { usePreferences } from "../preferences";

export async function setChannelMuted(channelId: string, muted: boolean): Promise<void> {
  const { mutedChannels, set } = usePreferences.getState();
  const others = mutedChannels.filter((id) => id !== channelId);
  await set("mutedChannels", muted ? [...others, channelId] : others);
}
