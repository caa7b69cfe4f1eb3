import { useEffect } from "react";
import { create } from "zustand";
import { inTurn } from "@/utils/inTurn";
import { isNumber, parseRecord } from "@/utils/json";
import { locks } from "@/utils/locks";
import { ss } from "@/utils/secureStore";
import { usePreferences } from "./preferences";

/** Counts the incoming sessions that came without post-quantum material though we offer it. */
interface SecurityDiagnostics {
  pqDowngradeFallbacks: number;
  /** Epoch ms. */
  lastPqDowngradeAt: number | null;
  hydrated: boolean;
  hydrate(): Promise<void>;
  recordPqDowngrade(): Promise<void>;
  reset(): Promise<void>;
}

const ITEM = "orvel.secdiag.v1";
const LOCK = locks.item(ITEM);
const DEFAULTS = { pqDowngradeFallbacks: 0, lastPqDowngradeAt: null };

/** As screens show them: the decoy has had none. */
export function useShownDowngrades(): { count: number; lastAt: number | null } {
  const { hydrated, hydrate, pqDowngradeFallbacks, lastPqDowngradeAt } = useSecurityDiagnostics();
  const isDecoy = usePreferences((s) => s.duressActive);
  useEffect(() => {
    if (!hydrated) void hydrate();
  }, [hydrated, hydrate]);
  if (isDecoy) return { count: 0, lastAt: null };
  return { count: pqDowngradeFallbacks, lastAt: lastPqDowngradeAt };
}

export const useSecurityDiagnostics = create<SecurityDiagnostics>()((set, get) => {
  async function read(): Promise<void> {
    const stored = parseRecord(await ss.get(ITEM));
    if (!stored) return set({ hydrated: true });
    const { pqDowngradeFallbacks: count, lastPqDowngradeAt: last } = stored;
    set({
      pqDowngradeFallbacks: isNumber(count) ? count : 0,
      lastPqDowngradeAt: isNumber(last) ? last : null,
      hydrated: true,
    });
  }

  return {
    ...DEFAULTS,
    hydrated: false,

    /** After a failed read the store is not hydrated: the count may be another one. */
    hydrate: () => inTurn(LOCK, () => read().catch(() => {})),

    /** A case that can't be added to the stored count is left out, and the count stays. */
    recordPqDowngrade: () =>
      inTurn(LOCK, async () => {
        try {
          if (!get().hydrated) await read();
        } catch {
          return;
        }
        const record = {
          pqDowngradeFallbacks: get().pqDowngradeFallbacks + 1,
          lastPqDowngradeAt: Date.now(),
        };
        set(record);
        await ss.set(ITEM, JSON.stringify(record)).catch(() => {});
      }),

    reset: () =>
      inTurn(LOCK, () => {
        set(DEFAULTS);
        return ss.delete(ITEM);
      }),
  };
});
