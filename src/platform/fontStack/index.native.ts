import type { FontStack } from "./types";

/** Android looks up missing letters by itself. */
export const fontStack: FontStack = (family) => family;
