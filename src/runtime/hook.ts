/**
 * A call into a layer that stands above the caller, and so can't be imported by it. The owner
 * registers the real function when it loads; until then the idle one answers.
 */
export type Hook<F extends (...args: never[]) => unknown> = F & {
  register(owner: F): void;
};

export function hook<F extends (...args: never[]) => unknown>(idle: F): Hook<F> {
  let current = idle;
  const call = ((...args: Parameters<F>) => current(...args)) as F;
  return Object.assign(call, {
    register(owner: F) {
      current = owner;
    },
  });
}
