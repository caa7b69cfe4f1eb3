/*
 * Offers the ways from the settings to the lock page and to panic mode, each in a section of its
 * own. It keeps no state: the callbacks and the duress preference decide what is drawn, and with
 * neither section it draws nothing.
 */
import { useTranslation } from "react-i18next";
import { Icon } from "@/components/Icon";
import { Row } from "@/components/Row";
import { Section } from "@/components/Section";
import { usePreferences } from "@/store/preferences";
import { useTheme } from "@/theme";

/**
 * Leaving a callback out hides its whole section, heading included.
 */
interface LockRowsProps {
  onLock?: () => void;
  onPanic?: () => void;
}

/** Of the settings tab. The decoy says nothing of panic. */
export function LockRows({ onLock, onPanic }: LockRowsProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  // Subscribed to, so the panic section goes or comes as soon as the app changes between the decoy
  // and the real data.
  const isDuress = usePreferences((s) => s.duressActive);
  return (
    <>
      {onLock ? (
        <Section t={t} label={translate("privacy.alertsSection")}>
          <Row
            t={t}
            noBorder
            icon={<Icon name="Lock" color={t.textDim} />}
            label={translate("privacy.lockScreen")}
            sub={translate("privacy.lockScreenSub")}
            onPress={onLock}
          />
        </Section>
      ) : null}
      {onPanic && !isDuress ? (
        <Section t={t} label={translate("privacy.devicesSection")}>
          <Row
            t={t}
            noBorder
            icon={<Icon name="ShieldAlert" color={t.textDim} />}
            label={translate("privacy.panicMode")}
            sub={translate("privacy.panicModeSub")}
            onPress={onPanic}
          />
        </Section>
      ) : null}
    </>
  );
}
