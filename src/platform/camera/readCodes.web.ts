import { BarcodeDetector, prepareZXingModule } from "barcode-detector/ponyfill";
import { Asset } from "expo-asset";
import wasm from "zxing-wasm/reader/zxing_reader.wasm";

// Else it would be fetched from a foreign server.
prepareZXingModule({ overrides: { locateFile: () => Asset.fromModule(wasm).uri } });

const detector = new BarcodeDetector({ formats: ["qr_code"] });

/** The texts of the QR codes in a picture, or in what a video shows at this moment. */
export async function readCodes(picture: HTMLVideoElement | ImageBitmap): Promise<string[]> {
  return (await detector.detect(picture)).map(({ rawValue }) => rawValue);
}
