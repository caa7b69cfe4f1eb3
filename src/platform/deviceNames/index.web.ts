/*
 * Gives no names and an empty version in the browser.
 */
import type { DeviceNames, SystemVersion } from "./types";

export const deviceNames: DeviceNames = () => [];

export const systemVersion: SystemVersion = () => "";
