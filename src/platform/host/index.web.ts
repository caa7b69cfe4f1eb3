import type { Host } from "./types";

export const host: Host = "browser";
export const isGenericHost = false;
