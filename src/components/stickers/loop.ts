export type Curve = "inOut" | "out" | "linear";

interface Step {
  ms: number;
  /** Left out where the value stays as it is. */
  to?: number;
  curve?: Curve;
}

/** How one property moves, over and over. Each round begins at `start` again. */
export interface Loop {
  start: number;
  steps: readonly Step[];
  lengthMs: number;
}

export const to = (value: number, ms: number, curve: Curve = "inOut"): Step => ({
  to: value,
  ms,
  curve,
});
export const hold = (ms: number): Step => ({ ms });
export const jump = (value: number): Step => ({ to: value, ms: 0 });

export const loop = (start: number, ...steps: Step[]): Loop => ({
  start,
  steps,
  lengthMs: steps.reduce((sum, { ms }) => sum + ms, 0),
});

function eased(share: number, curve: Curve | undefined): number {
  "worklet";
  if (curve === "linear") return share;
  if (curve === "out") return 1 - (1 - share) ** 2;
  return share < 0.5 ? 2 * share ** 2 : 1 - 2 * (1 - share) ** 2;
}

/**
 * The value at a moment. Read off the clock rather than played step by step, as each step would end
 * a little late, by a part of a frame, and the parts of a picture would drift apart.
 */
export function valueAt({ start, steps, lengthMs }: Loop, atMs: number): number {
  "worklet";
  if (atMs < 0) return start;
  let leftMs = atMs % lengthMs;
  let value = start;
  for (const { to: target = value, ms, curve } of steps) {
    if (leftMs < ms) return value + (target - value) * eased(leftMs / ms, curve);
    leftMs -= ms;
    value = target;
  }
  return value;
}
