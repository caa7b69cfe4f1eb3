import { useCallback, useEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { useMounted } from "@/components/useMounted";
import {
  cooldownMsForCount,
  formatCooldown,
  loadAttemptsState,
  MAX_PIN_ATTEMPTS,
  resetAttempts,
  saveAttemptsState,
} from "@/store/lock/attempts";
import { judgePin } from "@/store/lock/judgePin";
import { showDecoy, showReal } from "@/store/lock/modeSwitch";
import { activeDuressHash, readUsablePanicConfig } from "@/store/lock/panicConfig";
import { getStoredPinLength, type PinLength, setStoredPinLength } from "@/store/lock/pin";
import { readAgain } from "@/store/lock/readAgain";
import { wipeEverything } from "@/store/lock/wiping";
import { pause } from "@/utils/pause";

const LONGEST_PIN = 6;
/** Lets the last dot be seen. */
const CHECK_DELAY_MS = 180;
const WIPE_DELAY_MS = 800;
/** Nobody can tell by the time which of the two PINs it was. */
const OPENING_MS = 150;

interface Attempts {
  count: number;
  /** Epoch ms. */
  lockedUntil: number | null;
}

/** Digits as they are typed, and what becomes of them. */
export function usePinEntry(onUnlock: () => void) {
  const { t: translate } = useTranslation();
  const mounted = useMounted();
  const [entry, setEntry] = useState("");
  const [message, setMessage] = useState("");
  const [isWiping, setWiping] = useState(false);
  /** Counts the refusals, each of which shakes the dots. */
  const [shakes, setShakes] = useState(0);
  const [attempts, setAttempts] = useState<Attempts>({ count: 0, lockedUntil: null });
  const secondsLeft = useCountdown(attempts.lockedUntil);
  const held = useRef<{
    isFrozen: boolean;
    pinLength: PinLength | null;
    /** One check of four digits that isn't counted, until the next that is. */
    hasTriedFour: boolean;
  }>({ isFrozen: false, pinLength: null, hasTriedFour: false });

  useEffect(() => {
    readAgain(loadAttemptsState).then(
      ({ count, lockedUntilMs }) => setAttempts({ count, lockedUntil: lockedUntilMs }),
      () => {},
    );
    readAgain(getStoredPinLength).then(
      (length) => {
        held.current.pinLength = length;
      },
      () => {},
    );
  }, []);

  const open = useCallback(() => {
    void resetAttempts();
    setEntry("");
    onUnlock();
  }, [onUnlock]);

  /** Null: it can't be told now, and nothing has happened. */
  const check = async (pin: string, isCounted: boolean): Promise<void> => {
    const verdict = await judgePin(pin).catch(() => null);
    if (verdict === "decoy") {
      await Promise.all([showDecoy(), pause(OPENING_MS)]);
      open();
    } else if (verdict === "real") {
      if (!held.current.pinLength) await rememberLength(pin.length === 4 ? 4 : 6);
      const [isThere] = await Promise.all([showReal(), pause(OPENING_MS)]);
      if (isThere) open();
      else setEntry("");
    } else if (verdict === "wrong" && isCounted) await refuse();
  };

  const rememberLength = async (length: PinLength) => {
    held.current.pinLength = length;
    await setStoredPinLength(length).catch(() => {});
  };

  const refuse = async () => {
    held.current.hasTriedFour = false;
    const count = attempts.count + 1;
    const waitMs = cooldownMsForCount(count);
    const lockedUntil = waitMs > 0 ? Date.now() + waitMs : null;
    await saveAttemptsState({ count, lockedUntilMs: lockedUntil });
    const { autoWipe } = await readAgain(readUsablePanicConfig).catch(() => ({ autoWipe: false }));
    if (count >= MAX_PIN_ATTEMPTS && autoWipe) {
      const wiping = wipeEverything(WIPE_DELAY_MS);
      setWiping(true);
      setEntry("");
      await wiping;
      return;
    }
    setAttempts({ count, lockedUntil });
    setShakes((before) => before + 1);
    setEntry("");
    const left = MAX_PIN_ATTEMPTS - count;
    if (left > 0) {
      setMessage(translate(left === 1 ? "lock.pinError" : "lock.pinError_plural", { count: left }));
    }
  };

  const whileFrozen = async (delayMs: number, work: () => Promise<void>) => {
    held.current.isFrozen = true;
    await pause(delayMs);
    await work().catch(() => {});
    held.current.isFrozen = false;
  };

  const checkFour = async (pin: string) => {
    const { pinLength, hasTriedFour } = held.current;
    if (pinLength === 4) return whileFrozen(10, () => check(pin, true));
    if (pinLength === null && !hasTriedFour) {
      held.current.hasTriedFour = true;
      return check(pin, false);
    }
    // Only the decoy's PIN of an earlier version can be this short.
    const config = await readUsablePanicConfig().catch(() => null);
    if (config && activeDuressHash(config) && config.pinLength !== 6) await check(pin, false);
  };

  const isBlocked = () => held.current.isFrozen || isWiping || secondsLeft > 0;
  return {
    entry,
    shakes,
    message: isWiping
      ? translate("lock.wipingData")
      : secondsLeft > 0
        ? translate("lock.cooldownWait", { time: formatCooldown(secondsLeft) })
        : message,
    clear() {
      setEntry("");
      setMessage("");
    },
    handleDigit(digit: string) {
      if (isBlocked() || entry.length >= LONGEST_PIN || !mounted.current) return;
      const next = entry + digit;
      setEntry(next);
      setMessage("");
      if (next.length === 4) void checkFour(next).catch(() => {});
      if (next.length === LONGEST_PIN) {
        void whileFrozen(CHECK_DELAY_MS, () => check(next, true));
      }
    },
    handleDelete() {
      if (isBlocked()) return;
      setEntry(entry.slice(0, -1));
      setMessage("");
    },
  };
}

/** Whole seconds until then; 0 once it has passed. */
function useCountdown(until: number | null): number {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    setNow(Date.now());
    if (until === null) return;
    const timer = setInterval(() => {
      setNow(Date.now());
      if (Date.now() >= until) clearInterval(timer);
    }, 1_000);
    return () => clearInterval(timer);
  }, [until]);
  return until === null ? 0 : Math.max(0, Math.ceil((until - now) / 1_000));
}
