/*
 * Turns a ratchet session into JSON text and back. The sealed state and the public keys travel as
 * base64, since JSON has no form for bytes, while the counters and flags are copied as they are.
 * On reading, the version decides first who parses the value, and the slot is compared before
 * anything is decoded.
 */
import { fromB64, toB64 } from "@/utils/encoding";
import type { RatchetSession, X3dhInit } from "./ratchet";
import { importLegacySession } from "./ratchetLegacy";

/** The stored form of a session. */
interface SessionText {
  /**
   * Reading sends a value with any other number, or none, to importLegacySession, so a new number
   * here needs its own branch there.
   */
  v: 3;
  slot: string;
  sealed: string;
  info: {
    Ns: number;
    Nr: number;
    PN: number;
    hybrid: boolean;
    hasCKs: boolean;
    hasCKr: boolean;
    dhs: string;
    /**
     * Null stands for a session without this key; reading then leaves the property out instead of
     * setting it to null.
     */
    dhr: string | null;
  };
  x3dhInit?: X3dhInit;
  createdAtMs?: number;
}

export function serializeRatchetState(session: RatchetSession): string {
  const { Ns, Nr, PN, hybrid, hasCKs, hasCKr, dhsPublicKey, dhr } = session.info;
  const text: SessionText = {
    v: 3,
    slot: session.slot,
    sealed: toB64(session.sealed),
    info: {
      Ns,
      Nr,
      PN,
      hybrid,
      hasCKs,
      hasCKr,
      dhs: toB64(dhsPublicKey),
      dhr: dhr ? toB64(dhr) : null,
    },
    x3dhInit: session.x3dhInit,
    createdAtMs: session.createdAtMs,
  };
  // Stringify drops undefined fields, so an absent x3dhInit or createdAtMs is absent after reading
  // too.
  return JSON.stringify(text);
}

const isSessionText = (value: unknown): value is SessionText =>
  typeof value === "object" && value !== null && "v" in value && value.v === 3;

/** The sealed state isn't opened here: one that the vault refuses shows at its first use. */
export function reviveRatchetState(text: string, slot: string): RatchetSession {
  const stored: unknown = JSON.parse(text);
  if (!isSessionText(stored)) return importLegacySession(stored, slot);
  if (stored.slot !== slot) throw new Error("ratchetSerde: session of another profile");
  const { dhs, dhr, ...info } = stored.info;
  return {
    slot,
    sealed: fromB64(stored.sealed),
    info: { ...info, dhsPublicKey: fromB64(dhs), ...(dhr !== null && { dhr: fromB64(dhr) }) },
    ...(stored.x3dhInit && { x3dhInit: stored.x3dhInit }),
    ...(stored.createdAtMs !== undefined && { createdAtMs: stored.createdAtMs }),
  };
}
