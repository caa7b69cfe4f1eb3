/*
 * Builds the rows of the about section, which either open a web page or explain something in an
 * alert. The quantum row is worked out from the recorded downgrades, while the others are fixed.
 * `RowList` draws them in the order of the array and uses the label as key, so no two labels may
 * be equal in any language.
 */
import { useTranslation } from "react-i18next";
import { Linking } from "react-native";
import { Section } from "@/components/Section";
import { themedAlert } from "@/components/themedAlert";
import { DONATION_URL, PRIVACY_POLICY_URL, SOURCE_URL, TERMS_URL } from "@/config";
import { DAY_AND_TIME, writtenTime } from "@/i18n/writtenTime";
import { useShownDowngrades } from "@/store/securityDiagnostics";
import { useTheme } from "@/theme";
import { type RowItem, RowList } from "./RowList";

/**
 * Gives back a handler instead of opening the page at once, so it can stand directly in `onPress`.
 * A failure to open is swallowed and the user sees no message.
 */
const opensPage = (url: string) => () => void Linking.openURL(url).catch(() => {});

/** Whether contacts and this phone agree on keys that a quantum computer couldn't break. */
function useQuantumRow(): RowItem {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { count, lastAt } = useShownDowngrades();
  // The dash stands in when no time is recorded; it can be seen just in the fallback alert, the
  // one text that is given `when`.
  const when = lastAt ? writtenTime(lastAt, DAY_AND_TIME) : "—";
  // A count of 2 gives the accent colour and the fallback texts with that number. At 0 the colour
  // is undefined, which lets the default of `RowList` apply, and the reassuring texts are chosen.
  return {
    icon: "Zap",
    iconColor: count > 0 ? t.accent : undefined,
    label: translate("privacy.pqStatus"),
    sub: translate(count > 0 ? "privacy.pqStatusSubFallback" : "privacy.pqStatusSubOk", { count }),
    onPress: () =>
      themedAlert(
        translate("privacy.pqStatusAlert"),
        count > 0
          ? translate("privacy.pqStatusAlertFallback", { count, when })
          : translate("privacy.pqStatusAlertOk"),
      ),
  };
}

export function AboutSection() {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  // A hook, so it has to run here at the top level and not inside the array below; a new downgrade
  // then redraws the row.
  const quantumRow = useQuantumRow();
  // The source page opens from the alert's second button, not from the row itself.
  const showSource = () =>
    themedAlert(translate("privacy.auditAlert"), translate("privacy.auditAlertDesc"), [
      { text: translate("common.close"), style: "cancel" },
      { text: translate("privacy.auditViewSource"), onPress: opensPage(SOURCE_URL) },
    ]);
  const showCountry = () =>
    themedAlert(translate("privacy.jurisdictionAlert"), translate("privacy.jurisdictionAlertDesc"));
  return (
    <Section t={t} label={translate("privacy.aboutSection")}>
      <RowList
        items={[
          {
            icon: "ShieldCheck",
            label: translate("privacy.securityAudit"),
            sub: translate("privacy.securityAuditSub"),
            onPress: showSource,
          },
          quantumRow,
          {
            icon: "Flag",
            label: translate("privacy.jurisdiction"),
            sub: translate("privacy.jurisdictionSub"),
            onPress: showCountry,
          },
          {
            icon: "FileText",
            label: translate("privacy.privacyPolicy"),
            onPress: opensPage(PRIVACY_POLICY_URL),
          },
          {
            icon: "Book",
            label: translate("privacy.termsOfService"),
            onPress: opensPage(TERMS_URL),
          },
          {
            icon: "Heart",
            label: translate("privacy.support"),
            sub: translate("privacy.supportSub"),
            onPress: opensPage(DONATION_URL),
          },
        ]}
      />
    </Section>
  );
}
