import { useCallback, useEffect, useState } from "react";
import { themedAlert } from "@/components/themedAlert";
import { verifyDetached } from "@/crypto/primitives";
import i18n from "@/i18n";
import { reasonOf } from "@/i18n/reasonOf";
import { readAgain } from "@/platform/time/readAgain";
import { useIdentity } from "@/store/identity";
import {
  makePanicLink,
  type PanicConfig,
  panicLinkOf,
  readPanicConfig,
  readUsablePanicConfig,
  updatePanicConfig,
} from "@/store/lock/panicConfig";
import { fromB64, utf8 } from "@/utils/encoding";

/** The settings as they are stored: people rely on what they see here. */
export function usePanicConfig() {
  const [config, setConfig] = useState<PanicConfig | null>(null);
  const load = useCallback(async () => {
    setConfig(await readAgain(readUsablePanicConfig));
  }, []);
  const change = async (changes: Partial<PanicConfig>) => {
    setConfig((before) => before && { ...before, ...changes });
    try {
      await updatePanicConfig(changes);
    } catch (error) {
      await load().catch(() => setConfig(null));
      throw error;
    }
  };
  const renewLink = useCallback(async () => {
    await makePanicLink();
    await load();
  }, [load]);

  useEffect(() => {
    const begin = async () => {
      await load();
      // The first link makes itself. One of another profile is the user's to replace.
      if (!panicLinkOf(await readPanicConfig())) await renewLink();
    };
    begin().catch(() => {});
  }, [load, renewLink]);

  return { config, load, change, renewLink };
}

export const tellFailure = (error: unknown): void =>
  themedAlert(i18n.t("common.error"), reasonOf(error));

/** Null for a link that wouldn't work: it counts only while the identity that signed it is active. */
export function usablePanicLink(config: PanicConfig): string | null {
  const { identity } = useIdentity.getState();
  const { remoteToken, remoteTokenSig } = config;
  if (!identity || !remoteToken || !remoteTokenSig) return null;
  try {
    const isOwn = verifyDetached(
      utf8(remoteToken),
      fromB64(remoteTokenSig),
      identity.signingPublicKey,
    );
    return isOwn ? panicLinkOf(config) : null;
  } catch {
    return null;
  }
}
