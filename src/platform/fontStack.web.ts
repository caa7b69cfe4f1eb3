import type { FontStack } from "./fontStack.types";

export const fontStack: FontStack = (family) =>
  `${family}, ${family.startsWith("JetBrains") ? "monospace" : "sans-serif"}`;
