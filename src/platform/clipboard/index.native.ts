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
  /**
   * Writes an empty clip, and right after it calls `clearPrimaryClip`: Android tells of each text that is
   * copied, also of "". Missing in earlier versions of the module.
   */
  clear?(): Promise<void>;
}

const sensitiveClipboard = requireOptionalNativeModule<SensitiveClipboard>("OrvelClipboard");

export const clipboard: Clipboard = {
  async write(text, options) {
    if (options?.sensitive && sensitiveClipboard) {
      await sensitiveClipboard.setSensitiveString(text);
    } else {
      await setStringAsync(text, {
        android: { isSensitive: options?.sensitive ?? false },
      });
    }
  },
  async clear() {
    if (sensitiveClipboard?.clear) await sensitiveClipboard.clear();
    else await setStringAsync("");
  },
  emptyOwn: async () => sensitiveClipboard?.clearOwnClip(),
  read: getStringAsync,
};
