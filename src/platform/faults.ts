/** Lets tests make a service of the platform fail, hang or be missing. Nothing else sets faults. */
export type Fault = "fail" | "hang" | "absent" | Detour;

/** Does the work in its own way, such as late. */
export type Detour = <T>(work: () => T | Promise<T>) => Promise<T>;

const faults = new Map<string, Fault>();

/** `name` is a service ("secureStore") or one operation of it ("secureStore.getItem"). */
export function setFault(name: string, fault: Fault | null): void {
  if (fault) faults.set(name, fault);
  else faults.delete(name);
}

export const isAbsent = (service: string): boolean => faults.get(service) === "absent";

/** Runs one asynchronous operation of a service, unless a test has spoilt it. */
export async function guarded<T>(
  service: string,
  operation: string,
  work: () => T | Promise<T>,
): Promise<T> {
  const name = `${service}.${operation}`;
  const fault = faults.get(name) ?? faults.get(service);
  if (fault === "hang") return new Promise<T>(() => {});
  if (typeof fault === "function") return fault(work);
  if (fault) throw new Error(`${name}: ${fault}`);
  return work();
}
