import { useEffect, useState } from "react";
import { isElsewhere, resolveKeptMedia, resolveMediaDetailed } from "@/crypto/media";
import { useConnection } from "@/store/connection";
import { onArrival } from "@/utils/bringing";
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
 * again when the connection is back, or when the user wants it. Another relay than ours is asked only
 * when the user wants it: it may tell the sender that the message is being read.
 */
export function useMedia(uri: string | null | undefined, extension: string) {
  const [found, setFound] = useState<Found | null>(null);
  /** The latest one that the user has asked for, anew with each time. */
  const [asked, setAsked] = useState<{ uri: typeof uri } | null>(null);
  useEffect(() => {
    if (!uri) return;
    const mayAsk = asked?.uri === uri || !isElsewhere(uri);
    const resolve = mayAsk ? resolveMediaDetailed : resolveKeptMedia;
    let isWanted = true;
    let hasFailed = false;
    let reconnections = 0;
    const open = async (): Promise<void> => {
      const before = reconnections;
      const { path, state } = await resolve(uri, extension);
      if (!isWanted) return;
      hasFailed = state === "unavailable";
      if (hasFailed && reconnections > before) return open(); // it began without a connection
      setFound({ uri, path, state: STATES[state] });
    };
    const stopOpening = keepOpen(open);
    const stopFollowing = useConnection.subscribe(({ online }, { online: wasOnline }) => {
      if (!online || wasOnline || !mayAsk) return;
      reconnections += 1;
      if (!hasFailed) return;
      hasFailed = false;
      setFound(null);
      void open();
    });
    const stopWaiting = onArrival((reference) => {
      if (reference === uri && hasFailed && !mayAsk) void open(); // it took long, behind others
    });
    return () => {
      isWanted = false;
      stopWaiting();
      stopOpening();
      stopFollowing();
    };
  }, [uri, extension, asked]);
  const { path, state } = found && found.uri === uri ? found : LOADING;
  const retry = () => {
    setFound(null);
    setAsked({ uri });
  };
  return { path, state, retry };
}
