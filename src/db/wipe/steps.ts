import { ss } from "@/utils/secureStore";
import { withTimeLimit } from "@/utils/timeLimit";

const LIMIT_MS = 10_000;

/** Steps of a deletion: each one runs whatever the others do, and failures are kept for the end. */
export class Steps {
  readonly failures: unknown[] = [];

  /** Null when the step failed. */
  async run<T>(step: () => Promise<T>): Promise<T | null> {
    try {
      return await withTimeLimit(LIMIT_MS, "a deletion timed out", step);
    } catch (error) {
      this.failures.push(error);
      return null;
    }
  }

  async all(...steps: readonly (() => Promise<unknown>)[]): Promise<void> {
    await Promise.all(steps.map((step) => this.run(step)));
  }

  deleteItems = (names: readonly string[]): Promise<void> =>
    this.all(...names.map((name) => () => ss.delete(name)));
}
