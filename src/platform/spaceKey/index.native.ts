import type { PressWithSpaceKey } from "./types";

/** The system does. */
export const pressWithSpaceKey: PressWithSpaceKey = () => {};
