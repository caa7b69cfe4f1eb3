import { SharedObject } from "./sharedObjects";

export type Methods = Record<string, unknown>;

const GRANTED = { status: "granted", granted: true, canAskAgain: true, expires: "never" };

/**
 * A native module that does as it is told and has nothing to say: what isn't among `known` answers
 * with nothing. `isPromise` tells which methods answer later.
 */
export function quiet<Known extends object>(
  known: Known,
  isPromise = (name: string) => name.endsWith("Async"),
): Known & Methods {
  const answerOf = (name: string): unknown => {
    if (/^[A-Z][a-z]/.test(name)) return QuietObject;
    if (name.endsWith("PermissionsAsync")) return async () => GRANTED;
    return isPromise(name) ? async () => {} : () => {};
  };
  return new Proxy(known as Known & Methods, {
    get(target, name) {
      if (!(name in target) && typeof name === "string" && name !== "then") {
        Reflect.set(target, name, answerOf(name));
      }
      return Reflect.get(target, name);
    },
  });
}

class QuietObject extends SharedObject {
  constructor() {
    super();
    Object.setPrototypeOf(this, quiet(Object.getPrototypeOf(this)));
  }
}
