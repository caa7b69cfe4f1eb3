/**
 * A call into a module that the caller can't import: it stands in a layer above, or in the same one and
 * imports the caller already. The app connects each hook with its owner in `start/hookOwners.ts`;
 * without one the idle function answers.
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
