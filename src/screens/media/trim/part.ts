import type { Beginnings } from "@/platform/videoTrim";

/** The part of a video that is to stay, in seconds. */
export interface Part {
  startS: number;
  endS: number;
}

export type Handle = "start" | "end";

/** Shorter ones may hold no whole picture. */
const MIN_S = 1;

/** So much may be missing at the start. Cameras take a whole picture each second. */
const MAX_MISSING_S = 1;

interface Limits {
  durationS: number;
  maxS: number;
}

export const firstPart = (durationS: number, maxS: number): Part => ({
  startS: 0,
  endS: Math.min(durationS, maxS),
});

/** One end goes where it is drawn to. It takes the other one along when the part would get too long. */
export function moveHandle(
  { startS, endS }: Part,
  handle: Handle,
  toS: number,
  { durationS, maxS }: Limits,
): Part {
  const minS = Math.min(MIN_S, durationS);
  if (handle === "start") {
    const start = Math.max(0, Math.min(toS, endS - minS));
    return { startS: start, endS: Math.min(endS, start + maxS) };
  }
  const end = Math.min(durationS, Math.max(toS, startS + minS));
  return { startS: Math.max(startS, end - maxS), endS: end };
}

/**
 * Moves a start after which no film could begin soon: to the next place in the part where one can, or else
 * to the one before.
 */
export function startWhereFilmBegins(
  part: Part,
  { beforeS, nextS }: Beginnings,
  limits: Limits,
): Part {
  const { startS, endS } = part;
  if (nextS !== null && nextS < endS && nextS - startS <= MAX_MISSING_S) return part;
  const toS = nextS !== null && nextS <= endS - MIN_S ? nextS : beforeS;
  return toS === null ? part : moveHandle(part, "start", toS, limits);
}

/** "mm:ss.SSS" */
export function timeText(seconds: number): string {
  const ms = Math.round(seconds * 1000);
  const digits = (value: number, length: number) => String(value).padStart(length, "0");
  return `${digits(Math.floor(ms / 60_000), 2)}:${digits(Math.floor(ms / 1000) % 60, 2)}.${digits(ms % 1000, 3)}`;
}
