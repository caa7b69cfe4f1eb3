import type { DeviceNames } from "./types";

export const deviceNames: DeviceNames = () => [];
