/*
 * Derives the running call's fingerprint from both descriptions of its connection.
 */
import { useMemo } from "react";
import { useCall } from "@/store/call";
import { sessionFingerprint } from "./sessionFingerprint";

/** Of the call that runs. Null until its connection stands. */
export function useFingerprint(): string | null {
  const isInCall = useCall((s) => s.status === "in-call");
  const peer = useCall((s) => s.activePeer);
  // Worked out again when the call enters or leaves "in-call" or gets another peer, not when a
  // description changes in between.
  return useMemo(() => {
    if (!isInCall || !peer) return null;
    const { localDescription, remoteDescription } = peer.pc;
    return sessionFingerprint(localDescription?.sdp ?? "", remoteDescription?.sdp ?? "");
  }, [isInCall, peer]);
}
