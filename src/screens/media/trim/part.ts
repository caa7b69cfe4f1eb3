/** The part of a video that is to stay, in seconds. */
export interface Part {
  startS: number;
  endS: number;
}

export type Handle = "start" | "end";

/** Shorter ones may hold no whole picture. */
const MIN_S = 1;

export const firstPart = (durationS: number, maxS: number): Part => ({
  startS: 0,
  endS: Math.min(durationS, maxS),
});

/** One end goes where it is drawn to. It takes the other one along when the part would get too long. */
export function moveHandle(
  { startS, endS }: Part,
  handle: Handle,
  toS: number,
  { durationS, maxS }: { durationS: number; maxS: number },
): Part {
  const minS = Math.min(MIN_S, durationS);
  if (handle === "start") {
    const start = Math.max(0, Math.min(toS, endS - minS));
    return { startS: start, endS: Math.min(endS, start + maxS) };
  }
  const end = Math.min(durationS, Math.max(toS, startS + minS));
  return { startS: Math.max(startS, end - maxS), endS: end };
}

/** "mm:ss.SSS" */
export function timeText(seconds: number): string {
  const ms = Math.round(seconds * 1000);
  const digits = (value: number, length: number) => String(value).padStart(length, "0");
  return `${digits(Math.floor(ms / 60_000), 2)}:${digits(Math.floor(ms / 1000) % 60, 2)}.${digits(ms % 1000, 3)}`;
}
