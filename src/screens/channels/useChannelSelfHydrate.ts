import { useEffect } from "react";
import { type SubscribedChannel, useChannels } from "@/store/channels";

/** One for the whole app. */
let running: Promise<void> | null = null;

/** For a screen that a notification has opened before the channels were read. */
export function useChannelSelfHydrate(channel: SubscribedChannel | undefined): void {
  const hydrated = useChannels((s) => s.hydrated);
  useEffect(() => {
    if (hydrated || channel || running) return;
    running = useChannels
      .getState()
      .hydrateSubscribed()
      .catch(() => {})
      .finally(() => {
        running = null;
      });
  }, [hydrated, channel]);
}
