import { isRecord, isText, parseJson } from "@/utils/json";

/** What the code on a desktop's screen says. */
export interface DesktopLinkQr {
  v: 1;
  /** Of the desktop, base64. */
  pubKey: string;
  /** Only shown: the phone always links over its own relay. */
  relay: string;
}

/** Gives the key of the text that says what is wrong with the code. */
export function parseDesktopLinkQr(
  text: string,
): DesktopLinkQr | "devices.invalidQrJson" | "devices.invalidQrFormat" {
  const code = parseJson(text);
  if (code === undefined) return "devices.invalidQrJson";
  if (!isRecord(code) || code.v !== 1 || !isText(code.pubKey) || !isText(code.relay)) {
    return "devices.invalidQrFormat";
  }
  return { v: 1, pubKey: code.pubKey, relay: code.relay };
}

export const truncatePubKey = (key: string): string =>
  key.length > 14 ? `${key.slice(0, 8)}…${key.slice(-4)}` : key;
