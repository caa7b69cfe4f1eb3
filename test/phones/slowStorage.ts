import { setTimeout as pause } from "node:timers/promises";
import { type Detour, setFault } from "@/platform/faults";

/** On a phone other threads take the calls, in their order; 5 to 10 ms go by until the answer is here. */

const halfOfDelay = () => pause(2.5 + Math.random() * 2.5);

function slowService(): Detour {
  let before: Promise<unknown> | undefined;
  return async (work) => {
    const turn = Promise.all([before, halfOfDelay()]);
    before = turn;
    await turn;
    try {
      return await work();
    } finally {
      await halfOfDelay();
    }
  };
}

if (process.env.SLOW_STORAGE) {
  for (const service of ["files", "secureStore", "sqlite"]) setFault(service, slowService());
}
