import { showAlert, translate } from "@/runtime/services";
import { copySensitiveText } from "../clipboard/copying";
import { openShareSheet } from "./";
import type { SharedText } from "./types";

/** Hands a text to another app, or copies it where there is no share sheet. Never fails. */
export async function shareText(text: SharedText): Promise<void> {
  try {
    if (await openShareSheet(text)) return;
    await copySensitiveText(text.message);
    showAlert(translate("addContact.copiedA11y"));
  } catch {} // dismissed, most of the time
}
