/** How long tests wait for anything at the most: a busy machine is no failure. */
export const PATIENCE_MS = 60_000;
