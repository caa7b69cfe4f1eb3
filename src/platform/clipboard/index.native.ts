import { requireOptionalNativeModule } from "expo";
import { getStringAsync, setStringAsync } from "expo-clipboard";
import type { Clipboard } from "./types";

interface SensitiveClipboard {
  /** Writes a clip that carries the system's mark for sensitive content. */
  setSensitiveString(text: string): Promise<void>;
  /**
   * Empties the clipboard if such a clip of this app is still in it. Its description tells, which
   * only the window with the focus may see: the call waits for that. The text itself isn't read, or
   * the system would show the user a notice.
   */
  clearOwnClip(): Promise<void>;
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
  emptyOwn: async () => sensitiveClipboard?.clearOwnClip(),
  read: getStringAsync,
};
