/*
 * Sends one request to the relay's health path when the caller mounts and turns the outcome into a
 * state and a line of detail to show.
 */
import { useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { publicRelayBaseUrl } from "@/net/homeRelay";
import { relayFetch } from "@/net/relayFetch";
import { withTimeLimit } from "@/platform/time/timeLimit";

const LIMIT_MS = 4_000;

export interface RelayProbe {
  state: "probing" | "up" | "down";
  detail: string;
}

/** Asks the home relay once whether it is there. */
export function useRelayProbe(): RelayProbe {
  const { t: translate } = useTranslation();
  const [probe, setProbe] = useState<RelayProbe>(() => ({
    state: "probing",
    detail: translate("networkError.probing"),
  }));
  useEffect(() => {
    const end = new AbortController();
    // The cleanup aborts the request, which then rejects; without this check that would be shown
    // as "down".
    const show = (state: "up" | "down", detail: string) => {
      if (!end.signal.aborted) setProbe({ state, detail });
    };
    const ask = () => relayFetch(`${publicRelayBaseUrl()}/health`, { signal: end.signal });
    // An answer that isn't ok counts as down and shows its code, such as "http 503". A failed
    // request and one that takes over four seconds look alike: both are "unreachable".
    withTimeLimit(LIMIT_MS, "the relay doesn't answer", ask).then(
      ({ ok, status }) =>
        ok ? show("up", translate("networkError.reachable")) : show("down", `http ${status}`),
      () => show("down", translate("networkError.unreachable")),
    );
    return () => end.abort();
  }, [translate]);
  return probe;
}
