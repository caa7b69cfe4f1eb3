import { withTimeLimit } from "@/platform/time/timeLimit";

const LIMIT_MS = 30_000;

/** Runs all steps side by side, whatever fails, and fails at the end if one of them did. */
export async function runAll(steps: readonly (() => Promise<unknown>)[]): Promise<void> {
  const results = await Promise.allSettled(
    steps.map((step) => withTimeLimit(LIMIT_MS, "a deletion timed out", step)),
  );
  const failures = results.flatMap((result) =>
    result.status === "rejected" ? [result.reason as unknown] : [],
  );
  if (failures.length > 0) throw new AggregateError(failures, "something is left");
}

/** On a full disk the key store deletes nothing until files have gone, so what fails is tried twice. */
export const runTwice = (work: () => Promise<void>): Promise<void> => work().catch(work);

export const succeeds = (work: Promise<unknown>): Promise<boolean> =>
  work.then(
    () => true,
    () => false,
  );
