import { themedAlert } from "@/components/themedAlert";
import i18n from "@/i18n";
import { wipeEverything } from "@/store/lock/wiping";

/** The page it was asked for on goes with the identity, so that a failure is told wherever the user is. */
export async function wipeNow(): Promise<void> {
  if (await wipeEverything()) return;
  themedAlert(i18n.t("panic.wipeFailed"), i18n.t("panic.wipeFailedDesc"), [
    { text: i18n.t("common.cancel"), style: "cancel" },
    { text: i18n.t("common.retry"), onPress: () => void wipeNow() },
  ]);
}
