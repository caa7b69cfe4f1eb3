/** SQLite's lock levels. */
const SHARED = 1;
const RESERVED = 2;
const PENDING = 3;
const EXCLUSIVE = 4;

/** Which connections of this process hold which lock of one file. */
export class FileLocks {
  readonly #held = new Map<number, number>();

  /** False when another connection's lock is in the way. */
  lock(connection: number, level: number): boolean {
    for (const [other, held] of this.#held) {
      if (other === connection) continue;
      if (level === EXCLUSIVE && held >= SHARED) return false;
      if (level >= RESERVED && held >= RESERVED) return false;
      if (level === SHARED && held >= PENDING) return false;
    }
    this.#held.set(connection, Math.max(level, this.#held.get(connection) ?? 0));
    return true;
  }

  unlock(connection: number, level: number): void {
    if (level === 0) this.#held.delete(connection);
    else this.#held.set(connection, Math.min(level, this.#held.get(connection) ?? 0));
  }

  /** Some connection has begun to write. */
  get writing(): boolean {
    return [...this.#held.values()].some((level) => level >= RESERVED);
  }
}
