/*
 * Puts work off with `setImmediate`, so that pending input and output come first.
 */
import type { AfterOthers } from "./types";

export const afterOthers: AfterOthers = (run) => void setImmediate(run);
