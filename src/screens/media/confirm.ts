import { themedAlert } from "@/components/themedAlert";
import i18n from "@/i18n";

/** The texts are keys. */
export const confirm = (title: string, question: string, proceed: () => void): void =>
  themedAlert(i18n.t(title), i18n.t(question), [
    { text: i18n.t("common.close"), style: "cancel" },
    { text: i18n.t("trim.proceed"), onPress: proceed },
  ]);

/** Before what was made of a picture or film is given up. */
export const confirmCancel = (proceed: () => void): void =>
  confirm("trim.warning", "trim.cancelQuestion", proceed);
