import type { PressWithSpaceKey } from "./spaceKey.types";

/** The system does. */
export const pressWithSpaceKey: PressWithSpaceKey = () => {};
