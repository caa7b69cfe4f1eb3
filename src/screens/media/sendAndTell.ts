import { alertAfterWait, themedAlert } from "@/components/themedAlert";
import { ProfileChangedError } from "@/db/profileWork";
import { reasonOf } from "@/i18n/reasonOf";
import { translate } from "@/runtime/services";
import { SoundFX } from "@/sound/soundFX";
import { zeroTrustBlocks } from "@/store/contacts";

/** True, and the user is told, when nothing may be sent until the changed key has been looked at. */
export function refusedByZeroTrust(chatId: string): boolean {
  const isRefused = zeroTrustBlocks(chatId);
  if (isRefused) themedAlert(translate("chat.zeroTrustBlock"));
  return isRefused;
}

/** Lets the user hear that it was sent, or read why not. The screen may have gone by then. */
export async function sendAndTell(
  send: () => Promise<void>,
  { isQuiet = false } = {},
): Promise<void> {
  const tell = alertAfterWait();
  try {
    await send();
    if (!isQuiet) void SoundFX.msgSent();
  } catch (error) {
    if (error instanceof ProfileChangedError) return;
    tell(translate("chat.sendError"), reasonOf(error));
  }
}
