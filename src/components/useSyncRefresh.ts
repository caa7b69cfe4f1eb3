import { useCallback, useRef, useState } from "react";
import { syncNow } from "@/socket/client";
import { useMounted } from "./useMounted";

export const SYNC_REFRESH_MAX_MS = 15_000;

type Identity = Parameters<typeof syncNow>[0];

async function withinLimit(work: Promise<unknown>): Promise<void> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const limit = new Promise<void>((resolve) => {
    timer = setTimeout(resolve, SYNC_REFRESH_MAX_MS);
  });
  await Promise.race([work, limit]).catch(() => {});
  clearTimeout(timer);
}

/** One synchronisation with the relay for each pull at a list. */
export function useSyncRefresh(
  identity: Identity | null | undefined,
  loadMore?: () => Promise<unknown>,
): { refreshing: boolean; onRefresh: () => void } {
  const [refreshing, setRefreshing] = useState(false);
  const busy = useRef(false);
  const mounted = useMounted();

  const onRefresh = useCallback(async () => {
    if (!identity || busy.current) return;
    busy.current = true;
    setRefreshing(true);
    await withinLimit(Promise.all([syncNow(identity), loadMore?.().catch(() => {})]));
    busy.current = false;
    if (mounted.current) setRefreshing(false);
  }, [identity, loadMore, mounted]);

  return { refreshing, onRefresh };
}
