import { themedAlert } from "@/components/themedAlert";
import i18n from "@/i18n";
import { reasonOf } from "@/i18n/reasonOf";
import { useConnection } from "@/store/connection";

/** Why there is nothing to open or to play. A blob that still exists can be had another time. */
export function tellMissing(uri: string, isExpired: boolean): void {
  const { online } = useConnection.getState();
  const code = !uri.startsWith("blob:") ? "media_missing" : online ? "" : "not_connected";
  if (isExpired) themedAlert(i18n.t("player.expiredNotice"));
  else themedAlert(i18n.t("common.error"), reasonOf(new Error(code)));
}
