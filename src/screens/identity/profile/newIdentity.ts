import { themedAlert } from "@/components/themedAlert";
import i18n from "@/i18n";
import { reasonOf } from "@/i18n/reasonOf";
import { useIdentity } from "@/store/identity";

const tell = (error: unknown): void => themedAlert(i18n.t("common.error"), reasonOf(error));

/** Another identity on this phone, which is only switched to if the user likes. */
export function askToCreateIdentity(): void {
  themedAlert(i18n.t("profile.createIdentityTitle"), i18n.t("profile.createIdentityDesc"), [
    { text: i18n.t("common.cancel"), style: "cancel" },
    { text: i18n.t("common.add"), onPress: () => void create().catch(tell) },
  ]);
}

async function create(): Promise<void> {
  const { createSlot, switchSlot } = useIdentity.getState();
  const slotId = await createSlot();
  themedAlert(
    i18n.t("profile.identityCreated"),
    i18n.t("profile.identityCreatedDesc", { slotId }),
    [
      { text: i18n.t("common.done"), style: "cancel" },
      {
        text: i18n.t("profile.switchToNew"),
        onPress: () => void switchSlot(slotId).catch(tell),
      },
    ],
  );
}
