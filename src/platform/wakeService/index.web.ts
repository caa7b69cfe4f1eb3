/*
 * Gives null, so callers have to do without the service in a browser.
 */
import type { OrvelWakeServiceModule } from "./types";

export const wakeService: OrvelWakeServiceModule | null = null;
