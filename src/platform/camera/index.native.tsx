import { CameraView, Camera as expoCamera, type PermissionResponse } from "expo-camera";
import { Linking, StyleSheet } from "react-native";
import { guarded } from "../faults";
import type { Camera, CameraAccess, CodeReaderView } from "./types";

export type { CameraAccess } from "./types";

const accessOf = ({ granted }: PermissionResponse): CameraAccess =>
  granted ? "granted" : "denied";

export const camera: Camera = {
  access: () =>
    guarded("camera", "access", async () => accessOf(await expoCamera.getCameraPermissionsAsync())),
  request: () =>
    guarded("camera", "request", async () => {
      const { granted, canAskAgain } = await expoCamera.getCameraPermissionsAsync();
      if (!granted && !canAskAgain) {
        await Linking.openSettings();
        return "denied";
      }
      return accessOf(await expoCamera.requestCameraPermissionsAsync());
    }),
};

const QR_CODES = { barcodeTypes: ["qr" as const] };

export const CodeReader: CodeReaderView = ({ onCode }) => (
  <CameraView
    style={StyleSheet.absoluteFill}
    barcodeScannerSettings={QR_CODES}
    onBarcodeScanned={({ data }) => onCode(data)}
  />
);
