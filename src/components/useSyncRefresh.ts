/*
 * A pull starts the synchronisation and the optional loader side by side, and `refreshing` stays
 * true until both are done or the limit has passed. A failure ends it just as quietly as success.
 */
import { useCallback, useRef, useState } from "react";
import { withTimeLimit } from "@/platform/time/timeLimit";
import { syncNow } from "@/socket/client";
import { useMounted } from "./useMounted";

export const SYNC_REFRESH_MAX_MS = 15_000;

type Identity = Parameters<typeof syncNow>[0];

/** One synchronisation with the relay for each pull at a list. */
export function useSyncRefresh(
  identity: Identity | null | undefined,
  loadMore?: () => Promise<unknown>,
): { refreshing: boolean; onRefresh: () => void } {
  const [refreshing, setRefreshing] = useState(false);
  // A ref changes at once, while the state still reads false for a second pull before the next
  // render.
  const busy = useRef(false);
  const mounted = useMounted();

  const onRefresh = useCallback(async () => {
    if (!identity || busy.current) return;
    busy.current = true;
    setRefreshing(true);
    // The loader's failure is caught by itself, or it would end the round while the
    // synchronisation still runs.
    const refresh = () => Promise.all([syncNow(identity), loadMore?.().catch(() => {})]);
    await withTimeLimit(SYNC_REFRESH_MAX_MS, "", refresh).catch(() => {});
    busy.current = false;
    if (mounted.current) setRefreshing(false);
  }, [identity, loadMore, mounted]);

  return { refreshing, onRefresh };
}
