import { themedAlert } from "@/components/themedAlert";
import i18n from "@/i18n";
import { noteReal } from "@/store/lock/modeSwitch";
import { type PanicConfig, readUsablePanicConfig } from "@/store/lock/panicConfig";
import { clearPIN } from "@/store/lock/pin";
import { isPreferenceStored, usePreferences } from "@/store/preferences";
import { isDuress } from "@/store/shownData";
import type { AsOwner } from "../useLockConfirm";

const protects = ({ duressPin, pinHash, gesture, autoWipe }: PanicConfig): boolean =>
  (duressPin === true && Boolean(pinHash)) || gesture !== "off" || autoWipe;

async function setLock(isOn: boolean): Promise<void> {
  if (!isOn && !isDuress()) await noteReal(); // no PIN will do so any more
  await usePreferences.getState().set("appLockEnabled", isOn);
}

/**
 * False: the next start wouldn't know of it, so that it is as before. The decoy's lock stays on: it is
 * the only way back to the user's own profile.
 */
async function setLockForGood(isOn: boolean): Promise<boolean> {
  if (isDuress()) return isOn;
  await setLock(isOn);
  if (isPreferenceStored("appLockEnabled")) return true;
  await setLock(!isOn);
  return false;
}

const tellFailure = (): void => themedAlert(i18n.t("common.error"), i18n.t("failures.unknown"));

/** Nobody relies on a lock that would be gone after the next start. */
export async function switchLockOn(): Promise<void> {
  if (!(await setLockForGood(true))) tellFailure();
}

/** What protects under pressure works only with the lock, which the user should know. */
export async function switchLockOff(): Promise<void> {
  if (isDuress()) return tellFailure();
  const isProtected = await readUsablePanicConfig().then(protects, () => false);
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

/** Whoever holds the phone may have it lock sooner; only its owner later. */
export function setLockTimeout(minutes: number, asOwner: AsOwner): Promise<void> {
  const { lockTimeoutMin, set } = usePreferences.getState();
  const change = () => set("lockTimeoutMin", minutes);
  return minutes > lockTimeoutMin ? asOwner(change) : change();
}

/** A lock without a PIN would keep the user out, so that it goes first, and for certain. */
export async function deletePin(): Promise<void> {
  if (!(await setLockForGood(false))) throw new Error("the lock can't be switched off");
  await clearPIN();
}
