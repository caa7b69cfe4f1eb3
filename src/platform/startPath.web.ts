/*
 * The page's path, or empty where there is no `location`.
 */
import type { StartPath } from "./startPath.types";

export const startPath: StartPath = () => globalThis.location?.pathname ?? "";
