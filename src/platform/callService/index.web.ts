import type { OrvelCallServiceModule } from "./types";

/** A page goes on by itself. */
export const callService: OrvelCallServiceModule | null = null;
