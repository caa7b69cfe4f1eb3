import type { FontStack } from "./types";

export const fontStack: FontStack = (family) =>
  `${family}, ${family.startsWith("JetBrains") ? "monospace" : "sans-serif"}`;
