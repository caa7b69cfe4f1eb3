import { useEffect, useMemo, useRef } from "react";
import { alertOnLock } from "@/components/themedAlert";
import i18n from "@/i18n";
import { accelerometer } from "@/platform/accelerometer";
import { readAgain } from "@/platform/time/readAgain";
import { type PanicGesture, readUsablePanicConfig } from "@/store/lock/panicConfig";

const TAPS = 3;
const TAP_WINDOW_MS = 800;
const SHAKE_G = 2.8;
const SHAKE_PAUSE_MS = 1_000;

/** What the user has chosen to erase everything with, hidden in the lock screen's mark. */
export function usePanicGesture(onPanic: () => void) {
  const latest = useRef(onPanic);
  latest.current = onPanic;
  const gesture = useRef<PanicGesture>("off");
  const taps = useRef<number[]>([]);

  useEffect(() => {
    let stop = () => {};
    let isWanted = true;
    readAgain(readUsablePanicConfig).then(
      (config) => {
        if (!isWanted) return;
        gesture.current = config.gesture;
        if (config.gesture === "shake") stop = followShaking(() => latest.current());
      },
      () => {},
    );
    return () => {
      isWanted = false;
      stop();
    };
  }, []);

  return useMemo(
    () => ({
      /** By the finger's own time: a busy phone hands on together what was tapped apart. */
      registerTap(now = Date.now()) {
        if (gesture.current !== "tap") return;
        const last = taps.current.at(-1) ?? 0;
        const isQuick = Math.abs(now - last) < TAP_WINDOW_MS; // a clock may be set back
        taps.current = isQuick ? [...taps.current, now] : [now];
        if (taps.current.length < TAPS) return;
        taps.current = [];
        latest.current();
      },
      registerLongPress() {
        if (gesture.current === "hold") latest.current();
      },
    }),
    [],
  );
}

/** A phone can be shaken without anybody meaning it, so that this one asks. */
function followShaking(onPanic: () => void): () => void {
  let last = 0;
  let isAsking = false;
  const answer = (then: () => void) => () => {
    isAsking = false;
    then();
  };
  try {
    return accelerometer.follow((g) => {
      const now = Date.now();
      if (g <= SHAKE_G || isAsking || now - last <= SHAKE_PAUSE_MS) return;
      last = now;
      isAsking = true;
      alertOnLock(i18n.t("panic.confirmTitle"), i18n.t("panic.confirmMsg"), [
        { text: i18n.t("common.cancel"), style: "cancel", onPress: answer(() => {}) },
        { text: i18n.t("common.delete"), style: "destructive", onPress: answer(onPanic) },
      ]);
    });
  } catch {
    return () => {};
  }
}
