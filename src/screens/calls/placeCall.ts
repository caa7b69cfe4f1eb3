/*
 * Calls a contact, or tells the user why that isn't possible. An unknown id ends quietly, a
 * refusal or a failed start in an alert. Where WebRTC isn't available, the simulated call takes
 * over.
 */
import { startCall } from "@/calls/oneToOne";
import { alertAfterWait, themedAlert } from "@/components/themedAlert";
import i18n from "@/i18n";
import { reasonOf } from "@/i18n/reasonOf";
import { WEBRTC_AVAILABLE } from "@/runtime/capabilities";
import type { CallMedia } from "@/store/call";
import { useContacts, zeroTrustBlocks } from "@/store/contacts";
import { simulateCall } from "./simulatedCall";

/** What every call button does. */
export async function placeCall(contactId: string, media: CallMedia): Promise<void> {
  const refuse = (title: string, reason: string) => themedAlert(i18n.t(title), i18n.t(reason));
  const contact = useContacts.getState().get(contactId);
  if (!contact) return;
  if (contact.blocked) return refuse("chat.callBlocked", "chat.callBlockedDesc");
  // Comes after the block, so a contact to whom both apply gets the alert about blocking.
  if (zeroTrustBlocks(contactId)) {
    return refuse("chat.callZeroTrustBlock", "chat.callZeroTrustBlockDesc");
  }
  // Stands below the checks, so they hold for a simulated call too.
  if (!WEBRTC_AVAILABLE) return simulateCall(contactId, media);
  const tell = alertAfterWait();
  try {
    await startCall(contactId, media);
  } catch (error) {
    tell(i18n.t("chat.callError"), reasonOf(error));
  }
}
