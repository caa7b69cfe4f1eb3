/*
 * Answers the calls of the push module out of a plain state object that the caller keeps. A call
 * reads that state through `read`, and a change goes back through `write` as a new object, so the
 * old one stays as it was. Registering stores an endpoint first and tells the listeners
 * afterwards.
 */
import { guarded } from "../faults";
import type { UnifiedPush } from "./types";

/** Where the distributors of the stand-in let others push to. */
export const PUSH_SERVICE = "https://push.corvane.example/";

export interface PushState {
  distributors: readonly string[];
  chosen: string | null;
  /** The endpoint of each instance. */
  instances: Readonly<Record<string, string>>;
}

export const NO_PUSH: PushState = { distributors: [], chosen: null, instances: {} };

/** `read` gives null on a phone without the module. */
export function createPushStandIn(
  read: () => PushState | null,
  write: (state: PushState) => void,
): UnifiedPush {
  const listeners: ((instance: unknown) => void)[] = [];
  // A module still held once `read` has turned null works on the empty state instead of failing.
  const run = <T>(operation: string, work: (state: PushState) => T): Promise<T> =>
    guarded("unifiedPush", operation, () => work(read() ?? NO_PUSH));
  const module: ReturnType<UnifiedPush["module"]> = {
    getDistributors: () => run("getDistributors", ({ distributors }) => distributors),
    getSavedDistributor: () => run("getSavedDistributor", ({ chosen }) => chosen),
    saveDistributor: (chosen) => run("saveDistributor", (state) => write({ ...state, chosen })),
    removeDistributor: () => run("removeDistributor", (state) => write({ ...state, chosen: null })),
    getEndpoint: (instance) => run("getEndpoint", ({ instances }) => instances[instance]),
    register: (instance) =>
      run("register", (state) => {
        const endpoint = PUSH_SERVICE + crypto.randomUUID();
        write({ ...state, instances: { ...state.instances, [instance]: endpoint } });
        // Told after the write, so a listener that asks for the endpoint finds it. Registering the
        // same instance again gives it another endpoint and tells of it once more.
        queueMicrotask(() => {
          for (const tell of listeners) tell(instance);
        });
      }),
    getInstances: () => run("getInstances", ({ instances }) => Object.keys(instances)),
    unregister: (instance) =>
      run("unregister", (state) => {
        // Leaves the instance out of a copy; an unknown one changes nothing.
        const { [instance]: _, ...instances } = state.instances;
        write({ ...state, instances });
      }),
  };
  return {
    module: () => (read() ? module : null),
    onEndpoint: (listener) => void listeners.push(listener),
  };
}
