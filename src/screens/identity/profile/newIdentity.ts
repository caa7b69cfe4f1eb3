import { alertAfterWait, themedAlert } from "@/components/themedAlert";
import i18n from "@/i18n";
import { reasonOf } from "@/i18n/reasonOf";
import { useIdentity } from "@/store/identity";

/** Another identity on this phone, which is only switched to if the user likes. */
export function askToCreateIdentity(): void {
  themedAlert(i18n.t("profile.createIdentityTitle"), i18n.t("profile.createIdentityDesc"), [
    { text: i18n.t("common.cancel"), style: "cancel" },
    { text: i18n.t("common.add"), onPress: () => void create() },
  ]);
}

/** Nobody hears of a failure in the decoy, which may be open by then. */
async function tellingFailure(work: () => Promise<void>): Promise<void> {
  const tell = alertAfterWait();
  await work().catch((error) => tell(i18n.t("common.error"), reasonOf(error)));
}

const create = (): Promise<void> =>
  tellingFailure(async () => {
    const tell = alertAfterWait();
    const { createSlot, switchSlot } = useIdentity.getState();
    const slotId = await createSlot();
    tell(i18n.t("profile.identityCreated"), i18n.t("profile.identityCreatedDesc", { slotId }), [
      { text: i18n.t("common.done"), style: "cancel" },
      {
        text: i18n.t("profile.switchToNew"),
        onPress: () => void tellingFailure(() => switchSlot(slotId)),
      },
    ]);
  });
