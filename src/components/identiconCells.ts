const SIDE = 5;

interface IdenticonCells {
  /** Degrees. */
  hue: number;
  /** Rows from the top, each with its columns from the left. */
  rows: boolean[][];
}

/** FNV-1a over whole UTF-16 code units, in exact 32-bit arithmetic. */
function hash(seed: string): number {
  let h = 2166136261;
  for (let i = 0; i < seed.length; i++) h = Math.imul(h ^ seed.charCodeAt(i), 16777619);
  return h >>> 0;
}

/** The same seed gives the same picture on every phone: nothing here may change. */
export function identiconCells(seed: string): IdenticonCells {
  const seedHash = hash(seed);
  let state = seedHash;
  const draw = () => {
    state = (Math.imul(state, 1103515245) + 12345) >>> 0;
    return state / 2 ** 32;
  };
  const rows = Array.from({ length: SIDE }, () => new Array<boolean>(SIDE).fill(false));
  for (let column = 0; column <= 2; column++) {
    for (const row of rows) {
      const filled = draw() > 0.5;
      row[column] = filled;
      row[SIDE - 1 - column] = filled;
    }
  }
  return { hue: seedHash % 360, rows };
}

/** The filled cells as one vector path, a cell being one unit wide. */
export function cellsPath(rows: boolean[][]): string {
  return rows
    .flatMap((row, y) => row.map((filled, x) => (filled ? `M${x} ${y}h1v1h-1z` : "")))
    .join("");
}
