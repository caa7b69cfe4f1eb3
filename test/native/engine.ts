/** What the phone's JavaScript engine and its host offer to every script, beside the language. */

type Run = (...args: unknown[]) => void;

/** Shared with the native side, or neither would know the other's buffers. */
const BUFFERS = {
  ...{ ArrayBuffer, DataView, TextEncoder, TextDecoder, atob, btoa },
  ...{ Int8Array, Uint8Array, Uint8ClampedArray, Int16Array, Uint16Array, Int32Array, Uint32Array },
  ...{ Float32Array, Float64Array, BigInt64Array, BigUint64Array },
};

/** React Native itself reports what is logged as an error. */
const LOGS = ["debug", "error", "info", "log", "trace", "warn"];

const FRAME_MS = 16;

export function createEngineGlobals(onError: (error: unknown) => void) {
  const guarded =
    (run: Run) =>
    (...args: unknown[]) => {
      try {
        run(...args);
      } catch (error) {
        onError(error);
      }
    };
  /** The phone's are numbers. */
  const timer =
    (set: typeof setTimeout | typeof setInterval) =>
    (run: Run, delayMs?: number, ...args: unknown[]) =>
      Number(set(guarded(run), delayMs, ...args));
  const startTimeout = timer(setTimeout);

  return {
    ...BUFFERS,
    HermesInternal: { hasPromise: () => true, getRuntimeProperties: () => ({}) },
    console: Object.fromEntries(LOGS.map((name) => [name, () => {}])),
    performance: { now: () => performance.now() },
    nativePerformanceNow: () => performance.now(),
    setTimeout: startTimeout,
    clearTimeout,
    setInterval: timer(setInterval),
    clearInterval,
    requestAnimationFrame: (run: Run) => startTimeout(() => run(performance.now()), FRAME_MS),
    cancelAnimationFrame: clearTimeout,
  };
}

/** Runs inside: on the phone, the matches of `matchAll` don't know the names of their groups. */
export function forgetGroupNames(): void {
  const { matchAll } = String.prototype;
  function* withoutNames(this: string, pattern: RegExp) {
    for (const match of matchAll.call(this, pattern))
      yield Object.assign(match, { groups: undefined });
  }
  String.prototype.matchAll = withoutNames as typeof matchAll;
}
