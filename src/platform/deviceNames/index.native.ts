/*
 * Reads names and version from React Native's Platform. A constant that is missing becomes an
 * empty text, so each name keeps its place in the order of KEYS.
 */
import { Platform } from "react-native";
import type { DeviceNames, SystemVersion } from "./types";

const KEYS = ["Fingerprint", "Model", "Brand", "Manufacturer", "Hardware"];

export const deviceNames: DeviceNames = () => {
  const constants: Record<string, unknown> = { ...Platform.constants };
  return KEYS.map((key) => String(constants[key] ?? ""));
};

export const systemVersion: SystemVersion = () => String(Platform.Version);
