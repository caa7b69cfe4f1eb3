import { isRunningInExpoGo, reloadAppAsync } from "expo";
import type { Host, StartAnew } from "./types";

export const host: Host = "app";
export const isGenericHost: boolean = isRunningInExpoGo();
export const startAnew: StartAnew = () => reloadAppAsync();
