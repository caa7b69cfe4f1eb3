/** Lets tests make a service of the platform fail, hang or be missing. Nothing else sets faults. */
export type Fault = "fail" | "hang" | "absent";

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
  const fault = faults.get(`${service}.${operation}`) ?? faults.get(service);
  if (fault === "hang") return new Promise<T>(() => {});
  if (fault) throw new Error(`${service}.${operation}: ${fault}`);
  return work();
}
