import { isRunningInExpoGo } from "expo";
import type { Host } from "./types";

export const host: Host = "app";
export const isGenericHost: boolean = isRunningInExpoGo();
