import { useEffect, useEffectEvent, useRef, useState } from "react";
import { createIdentity, type Identity, releaseIdentity } from "@/crypto/identity";
import { vault } from "@/crypto/vault";
import { pause } from "@/platform/time/pause";
import { useIdentity } from "@/store/identity";

const BEFORE_MS = 1_600;
const AFTER_MS = 400;

/**
 * The keys of another person, which nobody has stored yet. Who leaves at once has made none, and who
 * leaves later takes them along, unless `keep` was called.
 */
export function useNewIdentity(onFailure: (error: unknown) => void) {
  const [made, setMade] = useState<Identity | null>(null);
  const isKept = useRef(false);
  const fail = useEffectEvent(onFailure);
  useEffect(() => {
    let isHere = true;
    let identity: Identity | null = null;
    const make = async () => {
      const slot = useIdentity.getState().activeSlotId || "self";
      await vault.unlock(slot);
      if (!isHere) return;
      identity = createIdentity(slot);
      await pause(AFTER_MS);
      if (isHere) setMade(identity);
    };
    const timer = setTimeout(() => void make().catch((error) => isHere && fail(error)), BEFORE_MS);
    return () => {
      isHere = false;
      clearTimeout(timer);
      if (identity && !isKept.current) releaseIdentity(identity);
    };
  }, []);
  return {
    identity: made,
    keep: () => {
      isKept.current = true;
    },
  };
}
