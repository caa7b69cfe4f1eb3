/*
 * Collects the digits of the lock screen, has them judged at four or six digits, and opens the
 * real or the decoy side, refuses, or wipes. What is drawn lives in state, while refs give running
 * checks the newest digits and attempts. A wrong PIN is counted before the screen shows it, and
 * the count is reset before a right one opens anything. During a check that freezes the entry, a
 * cooldown or a wipe, digits are ignored.
 */
import { useCallback, useEffect, useLayoutEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { useLatestState } from "@/components/useLatestState";
import { useMounted } from "@/components/useMounted";
import { pause } from "@/platform/time/pause";
import { readAgain } from "@/platform/time/readAgain";
import {
  type AttemptsState,
  countWrongPin,
  formatCooldown,
  loadAttemptsState,
  MAX_PIN_ATTEMPTS,
  NO_ATTEMPTS,
  needCountedTry,
  noteOpenedByFinger,
  resetAttempts,
  takeFreeTry,
} from "@/store/lock/attempts";
import { isShortDecoyPin, judgePin } from "@/store/lock/judgePin";
import { showDecoy, showReal } from "@/store/lock/modeSwitch";
import { readUsablePanicConfig } from "@/store/lock/panicConfig";
import { getStoredPinLength, type PinLength, setStoredPinLength } from "@/store/lock/pin";
import { wipeEverything } from "@/store/lock/wiping";

const LONGEST_PIN = 6;
/** Lets the last dot be seen. */
const CHECK_DELAY_MS = 180;
const WIPE_DELAY_MS = 800;
/** For a try that a restart would make uncounted, as when the phone's storage is full. */
const UNCOUNTED_TRY_MS = 30_000;
/** Nobody can tell by the time which of the two PINs it was. */
const OPENING_MS = 150;

/** Digits as they are typed, and what becomes of them. */
export function usePinEntry(onUnlock: () => void) {
  const { t: translate } = useTranslation();
  const mounted = useMounted();
  const [entry, setEntry, typed] = useLatestState("");
  const [message, setMessage] = useState("");
  const [isWiping, setWiping] = useState(false);
  /** Counts the refusals, each of which shakes the dots. */
  const [shakes, setShakes] = useState(0);
  const [attempts, setAttempts, known] = useLatestState<AttemptsState>(NO_ATTEMPTS);
  const secondsLeft = useCountdown(attempts.lockedUntilMs);
  const [triesAt, setTriesAt] = useState<number | null>(null);
  const secondsToTry = useCountdown(triesAt);
  const [isReady, setReady] = useState(false);
  // A ref, as the next digit has to see a change before any render. A `pinLength` of null means
  // that no length is known: none is stored, or it wasn't read yet or couldn't be.
  const held = useRef<{ isFrozen: boolean; pinLength: PinLength | null }>({
    isFrozen: false,
    pinLength: null,
  });

  useEffect(() => {
    const readings = [
      readAgain(loadAttemptsState).then(setAttempts),
      readAgain(getStoredPinLength).then((length) => {
        held.current.pinLength = length;
      }),
    ];
    // Settled and not fulfilled: a reading that fails makes the entry ready too, with the starting
    // values kept.
    void Promise.allSettled(readings).then(() => setReady(true));
  }, [setAttempts]);

  /**
   * Comes before anything that a right PIN does, as a wrong one is counted before anything shows it:
   * who ends the app in between has learnt nothing.
   */
  const forgetWrongPins = async () => {
    setAttempts(NO_ATTEMPTS);
    await resetAttempts();
  };

  const open = useCallback(() => {
    setEntry("");
    onUnlock();
  }, [onUnlock, setEntry]);

  const openDecoy = async () => {
    await forgetWrongPins();
    // The pause runs beside the work and not after it, so that opening takes at least 150 ms here
    // and for the real PIN alike.
    await Promise.all([showDecoy(), pause(OPENING_MS)]);
    open();
  };

  // If the try can't be counted in the store, a wait takes the place of the count. It ends before
  // the PIN is judged, so that nothing is learnt sooner.
  const waitUnlessCounted = async () => {
    try {
      await readAgain(needCountedTry);
    } catch {
      setTriesAt(Date.now() + UNCOUNTED_TRY_MS);
      await pause(UNCOUNTED_TRY_MS);
      setTriesAt(null);
    }
  };

  // A verdict of null fits no branch: nothing is counted and the digits stay. The same goes for a
  // wrong PIN in an uncounted check, which may be just the first four digits of a longer one.
  const check = async (pin: string, isCounted: boolean): Promise<void> => {
    if (isCounted) await waitUnlessCounted();
    if (!mounted.current) return; // unlocked in another way meanwhile
    const verdict = await judgePin(pin).catch(() => null); // it can't be told now
    if (verdict === "decoy") await openDecoy();
    else if (verdict === "real") {
      await forgetWrongPins();
      // The length is learnt from the first right PIN. Four or six are the only lengths with which
      // `check` is called.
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

  // Counts first, then decides. If the panic settings can't be read, nothing is wiped.
  const refuse = async () => {
    const state = await countWrongPin(known.current);
    const { autoWipe } = await readAgain(readUsablePanicConfig).catch(() => ({ autoWipe: false }));
    if (state.sinceOpened >= MAX_PIN_ATTEMPTS && autoWipe) {
      await wipeEverything(WIPE_DELAY_MS, () => {
        setWiping(true);
        setEntry("");
      });
      return;
    }
    setAttempts(state);
    setShakes((before) => before + 1);
    setEntry("");
    // With auto-wipe the tries since the last opening matter, as these lead to the wipe; otherwise
    // the running count does. At 1 left the singular text is taken, and at 0 no new message is
    // set.
    const left = MAX_PIN_ATTEMPTS - (autoWipe ? state.sinceOpened : state.count);
    if (left > 0) {
      setMessage(translate(left === 1 ? "lock.pinError" : "lock.pinError_plural", { count: left }));
    }
  };

  // The failure of `work` is swallowed so that the entry is freed again in any case.
  const whileFrozen = async (delayMs: number, work: () => Promise<void>) => {
    held.current.isFrozen = true;
    await pause(delayMs);
    await work().catch(() => {});
    held.current.isFrozen = false;
  };

  // With a known length of 4 this is a full, counted check. With an unknown length a free try is
  // used up, and the user can type on meanwhile. With a length of 6, or no free try left, only a
  // short decoy PIN opens.
  const checkFour = async (pin: string) => {
    const { pinLength } = held.current;
    if (pinLength === 4) await whileFrozen(10, () => check(pin, true));
    else if (pinLength === null && (await takeFreeTry())) await check(pin, false);
    else if (await isShortDecoyPin(pin)) await openDecoy();
  };

  const isBlocked = () => held.current.isFrozen || isWiping || secondsLeft > 0;
  return {
    /** False: how often the PIN was wrong isn't known yet. */
    isReady,
    entry,
    shakes,
    message: isWiping
      ? translate("lock.wipingData")
      : secondsLeft > 0
        ? translate("lock.cooldownWait", { time: formatCooldown(secondsLeft) })
        : secondsToTry > 0
          ? translate("lock.uncountedWait", { time: formatCooldown(secondsToTry) })
          : message,
    clear() {
      setEntry("");
      setMessage("");
    },
    async noteFinger() {
      setAttempts({ ...known.current, sinceOpened: 0 });
      await noteOpenedByFinger();
    },
    handleDigit(digit: string) {
      // Reads the ref and not `entry`: two digits that come before the next render would otherwise
      // both be added to the same text, and one would be lost.
      if (isBlocked() || typed.current.length >= LONGEST_PIN || !mounted.current) return;
      const next = typed.current + digit;
      setEntry(next);
      setMessage("");
      if (next.length === 4) void checkFour(next).catch(() => {});
      if (next.length === LONGEST_PIN) {
        void whileFrozen(CHECK_DELAY_MS, () => check(next, true));
      }
    },
    handleDelete() {
      if (isBlocked()) return;
      setEntry(typed.current.slice(0, -1));
      setMessage("");
    },
  };
}

/** Whole seconds until then; 0 once it has passed. A clock that is set back makes them no more. */
function useCountdown(until: number | null): number {
  const [leftMs, setLeftMs] = useState(0);
  useLayoutEffect(() => {
    // `left` never grows. With 30 s left and a clock set back by a minute, `end` is 90 s away; the
    // smaller 30 s is kept and `end` moves to 30 s from the new time.
    let left = until === null ? 0 : until - Date.now();
    let end = until ?? 0;
    const look = () => {
      left = Math.min(left, end - Date.now());
      end = Date.now() + left;
      setLeftMs(left);
      if (left <= 0) clearInterval(timer);
    };
    const timer = setInterval(look, 1_000);
    // Comes after `timer` is declared, since `look` clears it at once when nothing is left.
    look();
    return () => clearInterval(timer);
  }, [until]);
  // Rounded up, so that the last millisecond still counts as a second and blocks the digits.
  return Math.max(0, Math.ceil(leftMs / 1_000));
}
