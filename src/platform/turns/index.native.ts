import type { AfterOthers } from "./types";

/** `setImmediate` is no use here: it comes before the others. */
export const afterOthers: AfterOthers = (run) => void requestIdleCallback(() => run());
