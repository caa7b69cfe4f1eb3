/**
 * A call into a layer that stands above the caller, and so can't be imported by it. The app connects
 * each hook with its owner in `start/hookOwners.ts`; without one the idle function answers.
 */
export type Hook<F extends (...args: never[]) => unknown> = F & {
  register(owner: F): void;
  hasOwner(): boolean;
};

export function hook<F extends (...args: never[]) => unknown>(idle: F): Hook<F> {
  let current = idle;
  const call = ((...args: Parameters<F>) => current(...args)) as F;
  return Object.assign(call, {
    register(owner: F) {
      current = owner;
    },
    hasOwner: () => current !== idle,
  });
}
