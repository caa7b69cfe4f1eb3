import { create } from "zustand";
import { initialTransport } from "@/net/bridges";
import { resetTorNetwork } from "@/net/tor";
import {
  DEFAULT_TOR_SETTINGS,
  isTorBarred,
  judgeTorChoice,
  type SetTorConnectionResult,
  setTorConnection,
  type TorConnection,
  useTorConnection,
} from "@/net/torSettings";
import { useIdentity } from "./identity";
import { goOffline, goOnlineIfPossible } from "./identity/engineHooks";
import { usePreferences } from "./preferences";
import { isDuress } from "./shownData";

/**
 * How Tor reaches its network, as screens show it. Bridges of the user's own name a helper: the decoy
 * begins with the default, and nothing that is chosen there reaches Tor.
 */

export const useDecoyTor = create(() => DEFAULT_TOR_SETTINGS);

usePreferences.subscribe(({ duressActive }, before) => {
  if (duressActive !== before.duressActive) useDecoyTor.setState(DEFAULT_TOR_SETTINGS);
});

export function useShownTorConnection(): TorConnection {
  const connection = useTorConnection();
  const { mode, custom } = useDecoyTor();
  const isDecoy = usePreferences((s) => s.duressActive);
  if (!isDecoy) return connection;
  return { ...connection, mode, custom, transport: initialTransport(mode, null, 0), error: null };
}

/** What is connected would stay so, in another way than the user wants. It dials until the new one works. */
function leaveOldWay(): void {
  const { identity } = useIdentity.getState();
  goOffline();
  if (identity) goOnlineIfPossible(identity);
}

export async function chooseTorConnection(
  mode: unknown,
  customText: string | null,
): Promise<SetTorConnectionResult> {
  if (!isDuress()) {
    const result = await setTorConnection(mode, customText);
    if (!result.ok || !isTorBarred(useTorConnection.getState())) return result;
    leaveOldWay();
    return { ok: false, error: "transport_unavailable" };
  }
  const { next, result } = judgeTorChoice(useDecoyTor.getState(), mode, customText);
  if (next) {
    useDecoyTor.setState(next);
    await resetTorNetwork(); // it reconnects, as after any choice
  }
  return result;
}
