/*
 * Imitates Tor's start: `start` sets off timed steps that raise the progress, and each change is
 * logged and emitted until 100 turns the state to "on". Nothing here leads back to "off".
 */
import type { TorEmitter } from "./events";
import { troubles } from "./troubles";
import type { TorStatus } from "./types";

const SOCKS_PORT = 9050;
const STEPS = 10;
const MIN_STEP_MS = 10;

/** Tor's way from "off" to "on". */
export function createBootstrap({ emit }: TorEmitter, log: (line: string) => void) {
  let state: "off" | "starting" | "on" = "off";
  let progress = 0;

  const status = (): TorStatus => ({ state, socksPort: state === "off" ? 0 : SOCKS_PORT });

  function reach(next: number): void {
    if (next === progress) return;
    progress = next;
    log(`Bootstrapped ${progress}%`);
    emit("OrvelTorBootstrapProgress", { progress });
    if (progress < 100) return;
    state = "on";
    emit("OrvelTorStatus", status());
  }

  function step(): void {
    // `stuckAt` caps a step without ever lowering the progress: at 35 it goes 10, 20, 30, 35 and
    // stays. The steps keep coming, so a later rise of `stuckAt` frees it.
    reach(Math.min(progress + 100 / STEPS, Math.max(progress, troubles.stuckAt)));
    if (state !== "on") setTimeout(step, Math.max(MIN_STEP_MS, troubles.bootstrapMs / STEPS));
  }

  return {
    status,
    progress: () => progress,
    start(): TorStatus {
      if (state !== "off") return status();
      state = "starting";
      emit("OrvelTorStatus", status());
      if (troubles.bootstrapMs === 0 && troubles.stuckAt >= 100) reach(100);
      else step();
      return status();
    },
    assertOn(): void {
      if (state !== "on") throw new Error("E_TOR_NOT_READY");
    },
  };
}
