/** How long something still waits. */
export interface Countdown {
  /** Rounded; from two days on nothing else counts. */
  days: number;
  hours: number;
  minutes: number;
}

/** Null when it is due. */
export function countdownOf(leftMs: number): Countdown | null {
  if (leftMs <= 0) return null;
  const minutes = Math.round(leftMs / 60_000);
  const hours = Math.floor(minutes / 60);
  if (hours >= 48) return { days: Math.round(hours / 24), hours: 0, minutes: 0 };
  return { days: 0, hours, minutes: minutes % 60 };
}
