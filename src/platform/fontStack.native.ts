import type { FontStack } from "./fontStack.types";

/** Android looks up missing letters by itself. */
export const fontStack: FontStack = (family) => family;
