import { requireOptionalNativeModule } from "expo";
import { setStringAsync } from "expo-clipboard";
import type { Clipboard } from "./types";

interface SensitiveClipboard {
  /** Writes a clip that carries the system's mark for sensitive content. */
  setSensitiveString(text: string): Promise<void>;
}

const sensitiveClipboard = requireOptionalNativeModule<SensitiveClipboard>("OrvelClipboard");

export const clipboard: Clipboard = {
  async write(text, options) {
    if (options?.sensitive && sensitiveClipboard) {
      await sensitiveClipboard.setSensitiveString(text);
    } else {
      await setStringAsync(text);
    }
  },
};
