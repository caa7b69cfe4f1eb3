import { create } from "zustand";
import { initialTransport } from "@/net/bridges";
import { resetTorNetwork } from "@/net/tor";
import {
  DEFAULT_TOR_SETTINGS,
  judgeTorChoice,
  type SetTorConnectionResult,
  setTorConnection,
  type TorConnection,
  useTorConnection,
} from "@/net/torSettings";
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
  return { ...connection, mode, custom, transport: initialTransport(mode, null), error: null };
}

export async function chooseTorConnection(
  mode: unknown,
  customText: string | null,
): Promise<SetTorConnectionResult> {
  if (!isDuress()) return setTorConnection(mode, customText);
  const { next, result } = judgeTorChoice(useDecoyTor.getState(), mode, customText);
  if (next) {
    useDecoyTor.setState(next);
    await resetTorNetwork(); // it reconnects, as after any choice
  }
  return result;
}
