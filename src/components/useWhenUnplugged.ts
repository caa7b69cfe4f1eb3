import { useEffect, useEffectEvent } from "react";
import { headphones } from "@/platform/headphones";

/** For what plays: the headphones come off, and nobody else is to hear it. */
export function useWhenUnplugged(end: () => void): void {
  const onUnplug = useEffectEvent(end);
  useEffect(() => headphones.onUnplug(() => onUnplug()), []);
}
