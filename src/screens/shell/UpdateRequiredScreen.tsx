/*
 * Tells the user which version is installed and which is the least one needed, and offers the
 * store page as the one action. It has no callback for closing, so whoever shows it decides when
 * it goes.
 */
import { useTranslation } from "react-i18next";
import { Linking } from "react-native";
import { AppText } from "@/components/AppText";
import { Icon } from "@/components/Icon";
import { APP_VERSION, STORE_URL } from "@/config";
import { useTheme } from "@/theme";
import { Notice } from "./Notice";

/** The relay no longer serves this version. There is no way past it. */
export function UpdateRequiredScreen({ minVersion }: { minVersion: string }) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  return (
    <Notice
      picture={<Icon name="Shield" size={64} color={t.accent} />}
      title={translate("appVersion.requiredTitle")}
      texts={[translate("appVersion.requiredBody", { installed: APP_VERSION, min: minVersion })]}
      action={{
        label: translate("appVersion.requiredCta"),
        // If the link can't be opened, the error is dropped and the page stays, so the button can
        // be pressed again.
        onPress: () => void Linking.openURL(STORE_URL).catch(() => {}),
      }}
    >
      <AppText t={t} kind="mono" color={t.textFaint}>
        {APP_VERSION}
      </AppText>
    </Notice>
  );
}
