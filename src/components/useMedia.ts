import { useEffect, useState } from "react";
import { resolveMediaDetailed } from "@/crypto/media";
import { useConnection } from "@/store/connection";
import { keepOpen } from "./keepOpen";

export type MediaState = "loading" | "ready" | "expired" | "failed";

interface Found {
  uri: string;
  path: string | null;
  state: MediaState;
}

const LOADING: Pick<Found, "path" | "state"> = { path: null, state: "loading" };
const STATES = { ok: "ready", expired: "expired", unavailable: "failed" } as const;

/**
 * Where a message's file can be read: it may have to come from a relay first. What failed is tried
 * again when the connection is back, or when the user wants it.
 */
export function useMedia(uri: string | null | undefined, extension: string) {
  const [found, setFound] = useState<Found | null>(null);
  const [attempt, setAttempt] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another attempt asks again
  useEffect(() => {
    if (!uri) return;
    let isWanted = true;
    let hasFailed = false;
    let reconnections = 0;
    const open = async (): Promise<void> => {
      const before = reconnections;
      const { path, state } = await resolveMediaDetailed(uri, extension);
      if (!isWanted) return;
      hasFailed = state === "unavailable";
      if (hasFailed && reconnections > before) return open(); // it began without a connection
      setFound({ uri, path, state: STATES[state] });
    };
    const stopOpening = keepOpen(open);
    const stopFollowing = useConnection.subscribe(({ online }, { online: wasOnline }) => {
      if (!online || wasOnline) return;
      reconnections += 1;
      if (!hasFailed) return;
      hasFailed = false;
      setFound(null);
      void open();
    });
    return () => {
      isWanted = false;
      stopOpening();
      stopFollowing();
    };
  }, [uri, extension, attempt]);
  const { path, state } = found && found.uri === uri ? found : LOADING;
  const retry = () => {
    setFound(null);
    setAttempt((count) => count + 1);
  };
  return { path, state, retry };
}
