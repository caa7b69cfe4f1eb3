import { themedAlert } from "@/components/themedAlert";
import i18n from "@/i18n";
import { type PanicConfig, readUsablePanicConfig } from "@/store/lock/panicConfig";
import { clearShownPin } from "@/store/lock/shownPin";
import { isPreferenceStored, usePreferences } from "@/store/preferences";
import { isDuress } from "@/store/shownData";

const protects = ({ duressPin, pinHash, gesture, autoWipe }: PanicConfig): boolean =>
  (duressPin === true && Boolean(pinHash)) || gesture !== "off" || autoWipe;

const setLock = (isOn: boolean): Promise<void> =>
  usePreferences.getState().set("appLockEnabled", isOn);

/** What protects under pressure works only with the lock, which the user should know. */
export async function switchLockOff(): Promise<void> {
  const isProtected = !isDuress() && (await readUsablePanicConfig().then(protects, () => false));
  if (!isProtected) return setLock(false);
  themedAlert(i18n.t("lockConfig.disablePanicTitle"), i18n.t("lockConfig.disablePanicMsg"), [
    { text: i18n.t("common.cancel"), style: "cancel" },
    {
      text: i18n.t("lockConfig.disableAnyway"),
      style: "destructive",
      onPress: () => void setLock(false),
    },
  ]);
}

/** A lock without a PIN would keep the user out, so that it goes first, and for certain. */
export async function deletePin(): Promise<void> {
  await setLock(false);
  if (!isDuress() && !isPreferenceStored("appLockEnabled")) {
    await usePreferences.getState().set("appLockEnabled", true);
    throw new Error("the lock can't be switched off");
  }
  await clearShownPin();
}
