/*
 * Turns a failure of linking or revoking into a text for the user, by the error's message.
 */
import type { TFunction } from "i18next";
import { reasonOf } from "@/i18n/reasonOf";
import { INVALID_DESKTOP_KEY, NO_SOCKET, RELAY_TIMED_OUT } from "@/socket/linkedDevices";
import { messageOf } from "@/utils/messageOf";

/**
 * The messages must match exactly; one that isn't listed gets its text from `reasonOf`.
 */
const TEXT_KEYS: ReadonlyMap<string, string> = new Map([
  ["desktop_not_found", "devices.desktopNotFound"],
  ["prekeys_fetch_failed", "devices.linkTimeout"],
  [INVALID_DESKTOP_KEY, "devices.invalidDesktopPubKey"],
  [NO_SOCKET, "failures.offline"],
  [RELAY_TIMED_OUT, "devices.linkTimeout"],
]);

/** Why a desktop couldn't be linked or revoked. */
export function faultText(error: unknown, translate: TFunction): string {
  const key = TEXT_KEYS.get(messageOf(error));
  return key ? translate(key) : reasonOf(error);
}
