/*
 * Keeps the feeds of subscribed channels and the pending applications up to date while a component
 * that uses the hook is mounted. The subscriptions are hydrated first; then, given an identity, a
 * pass reads the feeds not yet read and, if connected, loads those not yet loaded. A changed
 * subscription list or a login starts another pass. Approval checks run apart from this, on a
 * timer and when the app becomes active.
 */
import { useEffect, useRef } from "react";
import type { Identity } from "@/crypto/identity";
import { appState } from "@/platform/appState";
import { isConnected, onLogin } from "@/socket/relaySocket";
import { useChannels } from "@/store/channels";
import { useIdentity } from "@/store/identity";
import { inLanes } from "@/utils/inLanes";

const APPROVAL_POLL_INTERVAL_MS = 35_000;
const LOAD_LANES = 4;

/** Gives what ends it; what is being loaded then is loaded to its end. */
function keepUpToDate(identity: Identity): () => void {
  const shown = new Set<string>();
  let loaded = new Set<string>();
  // Marks the IDs before the work begins, so passes that overlap don't take the same channel
  // twice. With a already in done and a and b subscribed, b alone is run.
  const each = (done: Set<string>, work: "readFeed" | "loadFeed") => {
    const { subscribed, [work]: run } = useChannels.getState();
    const fresh = subscribed.map(({ channelId }) => channelId).filter((id) => !done.has(id));
    for (const channelId of fresh) done.add(channelId);
    return inLanes(fresh, LOAD_LANES, (channelId) => run(channelId, identity).catch(ignore));
  };
  const update = async () => {
    await each(shown, "readFeed"); // the relay may be far away
    // Without a connection nothing is marked as loaded, so the pass after the next login still
    // finds these channels.
    if (isConnected()) await each(loaded, "loadFeed");
  };
  void update();
  const stopWatching = useChannels.subscribe((now, before) => {
    if (now.subscribed !== before.subscribed) void update();
  });
  const stopFollowing = onLogin(() => {
    // The other set stays as it is: a login repeats the loading, not the reading.
    loaded = new Set();
    void update();
  });
  return () => {
    stopWatching();
    stopFollowing();
  };
}

/**
 * While the tab is open: each channel is read once, and again when the connection was lost; and
 * owners' answers are asked for.
 */
export function useChannelUpdates(): void {
  const identity = useIdentity((s) => s.identity);
  const hydrated = useChannels((s) => s.hydrated);
  const waiting = useChannels((s) => s.pendingApplications.length);

  useEffect(() => {
    if (!hydrated) void useChannels.getState().hydrateSubscribed().catch(ignore);
  }, [hydrated]);

  useEffect(() => {
    return identity && hydrated ? keepUpToDate(identity) : undefined;
  }, [identity, hydrated]);

  // A ref outlives a restart of the effect below, so a changed count can't start a second check
  // beside a running one.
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
