import { captureRef } from "react-native-view-shot";
import { fromB64 } from "@/utils/encoding";
import { files } from "../files";
import type { ViewCapture } from "./types";

export const viewCapture: ViewCapture = {
  async capture(view, { quality, to }) {
    // Not as a file: that could lie outside the app's own folders.
    const jpegB64 = await captureRef(
      { current: view },
      { format: "jpg", quality, result: "base64" },
    );
    await files.writeBytes(to, fromB64(jpegB64));
  },
};
