import type { Host } from "./types";

export const host: Host = "app";
