/*
 * Asks for the camera through expo-camera, and shows a view that passes on the text of the QR
 * codes it sees. It answers only "granted" or "denied", never "absent".
 */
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
      // What was allowed "only this time" seems to be refused for good, until it is asked for.
      const before = await expoCamera.getCameraPermissionsAsync();
      const answer = await expoCamera.requestCameraPermissionsAsync();
      // With canAskAgain true before and false after, the user has just refused, and isn't sent to
      // the settings on top of that. The result stays that of the answer, whatever is then changed
      // there.
      if (!answer.granted && !before.canAskAgain && !answer.canAskAgain)
        await Linking.openSettings();
      return accessOf(answer);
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
