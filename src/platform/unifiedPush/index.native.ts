/*
 * Joins the native push module, null where the build lacks it, with the endpoint events that
 * arrive through React Native's `DeviceEventEmitter`.
 */
import { requireOptionalNativeModule } from "expo";
import { DeviceEventEmitter } from "react-native";
import type { OrvelUnifiedPushModule, UnifiedPush } from "./types";

const native = requireOptionalNativeModule<OrvelUnifiedPushModule>("OrvelUnifiedPush");

export const unifiedPush: UnifiedPush = {
  module: () => native,
  onEndpoint: (listener) =>
    void DeviceEventEmitter.addListener("OrvelUnifiedPushEndpoint", listener),
};
