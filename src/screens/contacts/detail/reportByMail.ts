import { Linking } from "react-native";
import { openOtherApp } from "@/components/otherApps";
import { themedAlert } from "@/components/themedAlert";
import { REPORT_EMAIL } from "@/config";
import { translate } from "@/runtime/services";
import type { Contact } from "@/types/contact";

/** Opens the user's mail app with a report about a contact, who is blocked by now. */
export async function reportByMail(
  { orvelId: id, profileName }: Contact,
  isStillShown: () => boolean,
): Promise<void> {
  const name = profileName || id; // a nickname never leaves the phone
  const subject = translate("contactDetail.reportSubject", { id });
  const body = translate("contactDetail.reportBody", { id, name });
  try {
    const parts = `subject=${encodeURIComponent(subject)}&body=${encodeURIComponent(body)}`;
    const address = `mailto:${REPORT_EMAIL}?${parts}`;
    await openOtherApp(isStillShown, () => Linking.openURL(address));
  } catch {
    themedAlert(
      translate("contactDetail.reportNoMailTitle"),
      translate("contactDetail.reportNoMailDesc", { email: REPORT_EMAIL }),
    );
  }
}
