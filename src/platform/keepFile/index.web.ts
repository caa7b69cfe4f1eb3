import type { KeepFile } from "./types";

/** What a browser is handed, it keeps: there is nothing to ask. */
export const keepFile: KeepFile | null = null;
