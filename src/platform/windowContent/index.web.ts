/*
 * Browsers have no such module, so callers must expect null.
 */
import type { OrvelWindowContentModule } from "./types";

export const windowContent: OrvelWindowContentModule | null = null;
