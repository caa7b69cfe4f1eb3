import { clipboard } from "@/platform/clipboard";

export const CLIPBOARD_CLEAR_MS = 60_000;

let clearTimer: ReturnType<typeof setTimeout> | undefined;

function cancelClear(): void {
  clearTimeout(clearTimer);
  clearTimer = undefined;
}

/**
 * For identifiers, links and message texts. Whatever the clipboard holds a minute later is wiped.
 * A copy that fails leaves the wiping of an earlier one in place.
 */
export async function copySensitiveText(text: string): Promise<void> {
  await clipboard.write(text, { sensitive: true });
  cancelClear();
  clearTimer = setTimeout(() => {
    clearTimer = undefined;
    clipboard.write("").catch(() => {});
  }, CLIPBOARD_CLEAR_MS);
}

export async function copyPublicText(text: string): Promise<void> {
  await clipboard.write(text);
  cancelClear();
}
