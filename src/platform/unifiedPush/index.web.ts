import { createPushStandIn, NO_PUSH, type PushState } from "./standIn";

/** A browser has nothing like it. */
let state: PushState | null = null;

/** For tests: from now on this phone has the module. */
export function installDistributors(...distributors: string[]): void {
  state = { ...NO_PUSH, distributors };
}

export const unifiedPush = createPushStandIn(
  () => state,
  (next) => {
    state = next;
  },
);
