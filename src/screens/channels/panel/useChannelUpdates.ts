import { useEffect, useRef } from "react";
import { appState } from "@/platform/appState";
import { useChannels } from "@/store/channels";
import { useIdentity } from "@/store/identity";
import { inLanes } from "@/utils/inLanes";

const APPROVAL_POLL_INTERVAL_MS = 35_000;
const LOAD_LANES = 4;

/** While the tab is open: each channel is read once, and owners' answers are asked for. */
export function useChannelUpdates(): void {
  const identity = useIdentity((s) => s.identity);
  const hydrated = useChannels((s) => s.hydrated);
  const subscribed = useChannels((s) => s.subscribed);
  const waiting = useChannels((s) => s.pendingApplications.length);

  useEffect(() => {
    if (!hydrated) void useChannels.getState().hydrateSubscribed().catch(ignore);
  }, [hydrated]);

  const loaded = useRef({ by: identity, channels: new Set<string>() });
  useEffect(() => {
    if (!identity || !hydrated) return;
    if (loaded.current.by !== identity) loaded.current = { by: identity, channels: new Set() };
    const { channels } = loaded.current;
    const fresh = subscribed.map(({ channelId }) => channelId).filter((id) => !channels.has(id));
    for (const channelId of fresh) channels.add(channelId);
    const load = (channelId: string) =>
      useChannels.getState().loadFeed(channelId, identity).catch(ignore);
    void inLanes(fresh, LOAD_LANES, load);
  }, [identity, hydrated, subscribed]);

  const isChecking = useRef(false);
  useEffect(() => {
    if (!identity || waiting === 0) return;
    const check = () => {
      if (isChecking.current) return;
      isChecking.current = true;
      void useChannels
        .getState()
        .checkApprovals(identity)
        .catch(ignore)
        .finally(() => {
          isChecking.current = false;
        });
    };
    check();
    const timer = setInterval(check, APPROVAL_POLL_INTERVAL_MS);
    const stopFollowing = appState.onChange((status) => status === "active" && check());
    return () => {
      clearInterval(timer);
      stopFollowing();
    };
  }, [identity, waiting]);
}

const ignore = (): void => {};
