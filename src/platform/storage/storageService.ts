import { guarded } from "../faults";
import { storageCall } from "../time/interruption";

type Operations<Service> = {
  [Name in keyof Service]: (...args: never[]) => Promise<unknown>;
};

/**
 * Makes a service that keeps something on the phone, from all its asynchronous operations: a wipe
 * interrupts every one. Those named in `givingBack` only delete or close; they run during a wipe too.
 */
export function storageService<Service extends Operations<Service>>(
  name: string,
  givingBack: readonly (keyof Service)[],
  operations: Service,
): Service {
  const interruptible = (operation: keyof Service & string) => {
    const work: (...args: never[]) => Promise<unknown> = operations[operation];
    return (...args: never[]) =>
      storageCall(
        () => guarded(name, operation, () => work(...args)),
        givingBack.includes(operation),
      );
  };
  const names = Object.keys(operations) as (keyof Service & string)[];
  return Object.fromEntries(names.map((one) => [one, interruptible(one)])) as Service;
}
