/*
 * Composes the alerts about a contact's changed key, a revoked session or an automatic wipe, and
 * shows them through `notify`. That still holds them back where the profile has to stay silent.
 */
import { tAsync } from "@/i18n";
import { isDisguiseActive, neutralContent } from "../disguise";
import { notify } from "./notify";

type SecurityEvent = "key_changed" | "session_revoked" | "auto_wipe";

async function contentOf(event: SecurityEvent, contactName?: string) {
  // Each event needs its case: without one nothing would be returned, and the alert would have
  // neither title nor body.
  switch (event) {
    case "key_changed": {
      // An empty name gets the general word, too.
      const name = contactName || (await tAsync("notif.aContact"));
      return {
        title: await tAsync("notif.securityTitle"),
        body: await tAsync("notif.keyChanged", { name }),
      };
    }
    case "session_revoked":
      return {
        title: await tAsync("notif.revokedTitle"),
        body: await tAsync("notif.sessionRevoked"),
      };
    case "auto_wipe":
      return {
        title: await tAsync("notif.autoWipeTitle"),
        body: await tAsync("notif.autoWipeBody"),
      };
  }
}

/** Whatever is muted or switched off. */
export const showCriticalSecurityNotification = (
  event: SecurityEvent,
  contactName?: string,
): Promise<void> =>
  notify(async () => ({
    ...(isDisguiseActive() ? await neutralContent("alert") : await contentOf(event, contactName)),
    channel: "corvane-security",
    priority: "max",
    sound: "default",
  }));
