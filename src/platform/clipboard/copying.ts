import { withoutGuard } from "@/utils/textGuard";
import { runAt } from "../time/timers";
import { clipboard } from "./";

export const CLIPBOARD_CLEAR_MS = 60_000;
/** After this the user may have copied something elsewhere, and be back to paste it here. */
const IN_TIME_MS = 1_000;

let cancelClear = () => {};

/**
 * For identifiers, links and message texts. Whatever the clipboard holds a minute later is wiped. A
 * copy that fails leaves the wiping of an earlier one in place.
 */
export async function copySensitiveText(text: string): Promise<void> {
  await clipboard.write(withoutGuard(text), { sensitive: true });
  cancelClear();
  const clearAt = Date.now() + CLIPBOARD_CLEAR_MS;
  cancelClear = runAt(clearAt, () => {
    const isInTime = Date.now() - clearAt < IN_TIME_MS;
    (isInTime ? clipboard.clear() : clipboard.emptyOwn()).catch(() => {});
  });
}

export async function copyPublicText(text: string): Promise<void> {
  await clipboard.write(text);
  cancelClear();
}
