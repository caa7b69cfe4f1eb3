export interface BenchResult {
  name: string;
  micros: number;
  /** The aim, as a multiple of one X25519 operation of the same run. */
  limitX25519?: number;
}

export const middleOf = (times: number[]): number =>
  times.sort((a, b) => a - b)[Math.floor(times.length / 2)] ?? 0;

const atShare = (times: readonly number[], share: number): number =>
  [...times].sort((a, b) => a - b)[Math.ceil(times.length * share) - 1] ?? 0;

/** What people feel isn't the middle: the 95th percentile, and the longest. */
export const feltOf = (name: string, ms: readonly number[], aims = ["", ""]): BenchResult[] =>
  [0.95, 1].map((share, i) => {
    const which = share === 1 ? "at worst" : "95 of 100 within";
    const aim = aims[i] ? ` (aim: ${aims[i]})` : "";
    return { name: `${name}, ${which}${aim}`, micros: atShare(ms, share) * 1000 };
  });

/** Median time of one call. Before a thousand of them the engine is still compiling the code. */
export function microsOf(work: () => void, rounds = 400): number {
  for (let i = 0; i < 3 * rounds; i++) work();
  const times = Array.from({ length: rounds }, () => {
    const start = performance.now();
    work();
    return (performance.now() - start) * 1000;
  });
  return middleOf(times);
}

export async function microsOnce(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await work();
  return (performance.now() - start) * 1000;
}

/** As `microsOf`, for what takes long and needs no warm-up. */
export async function medianMicros(
  work: (round: number) => Promise<unknown>,
  rounds: number,
): Promise<number> {
  const times: number[] = [];
  for (let i = 0; i < rounds; i++) times.push(await microsOnce(() => work(i)));
  return middleOf(times);
}
