import { DeviceEventEmitter } from "react-native";
import type { Headphones } from "./types";

export const headphones: Headphones = {
  onUnplug(listener) {
    const subscription = DeviceEventEmitter.addListener("headphonesOff", listener); // by the window
    return () => subscription.remove();
  },
};
