import type { Host, StartAnew } from "./types";

export const host: Host = "browser";
export const isGenericHost = false;
export const startAnew: StartAnew = async () => {}; // a page goes with its window
