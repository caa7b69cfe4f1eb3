import type { TFunction } from "i18next";
import { INVALID_DESKTOP_KEY, RELAY_TIMED_OUT } from "@/socket/linkedDevices";
import { messageOf } from "@/utils/messageOf";

const TEXT_KEYS: Record<string, string> = {
  desktop_not_found: "devices.desktopNotFound",
  prekeys_fetch_failed: "devices.linkTimeout",
  [INVALID_DESKTOP_KEY]: "devices.invalidDesktopPubKey",
  [RELAY_TIMED_OUT]: "devices.linkTimeout",
};

/** Why a desktop couldn't be linked or revoked. */
export function faultText(error: unknown, translate: TFunction): string {
  const message = messageOf(error);
  const key = TEXT_KEYS[message];
  return key ? translate(key) : message;
}
