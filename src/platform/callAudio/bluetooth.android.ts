/*
 * Tells whether the app may use Bluetooth headsets, and asks the user for it. Below API level 31
 * there is no such permission to ask for at runtime, so the check passes without a question to the
 * system.
 */
import { PermissionsAndroid, Platform } from "react-native";

const ANDROID_12 = 31;

/** Older phones ask nobody. */
export async function canUseBluetooth(): Promise<boolean> {
  const { BLUETOOTH_CONNECT } = PermissionsAndroid.PERMISSIONS;
  return Number(Platform.Version) < ANDROID_12 || PermissionsAndroid.check(BLUETOOTH_CONNECT);
}

export async function askForBluetooth(): Promise<boolean> {
  const { PERMISSIONS, RESULTS } = PermissionsAndroid;
  return (await PermissionsAndroid.request(PERMISSIONS.BLUETOOTH_CONNECT)) === RESULTS.GRANTED;
}
