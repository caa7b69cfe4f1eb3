/*
 * Draws two toggles bound to the preferences, of which the second also starts or stops the call
 * wake service.
 */
import { useTranslation } from "react-i18next";
import { startCallWakeService, stopCallWakeService } from "@/calls/wakeService";
import { Icon } from "@/components/Icon";
import { Toggle } from "@/components/Toggle";
import { usePreferences } from "@/store/preferences";
import { useTheme } from "@/theme";

/** Rows of the settings' section for calls. */
export function CallToggles({ noBorder = false }: { noBorder?: boolean }) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  // The border setting reaches only the last row, because the caller knows whether another row
  // follows it.
  const { hideCallIp, callWakeService, set } = usePreferences();
  return (
    <>
      <Toggle
        t={t}
        icon={<Icon name="EyeOff" color={t.textDim} />}
        label={translate("privacy.hideCallIpLabel")}
        sub={translate("privacy.hideCallIpSub")}
        value={hideCallIp}
        onChange={(isOn) => void set("hideCallIp", isOn)}
      />
      <Toggle
        t={t}
        noBorder={noBorder}
        icon={<Icon name="PhoneIncoming" color={t.textDim} />}
        label={translate("privacy.callWakeLabel")}
        sub={translate("privacy.callWakeSub")}
        value={callWakeService}
        onChange={(isOn) => {
          // Storing the choice isn't enough: the service itself has to be switched in the same
          // press. Neither the write nor the start is awaited, so the handler returns at once.
          void set("callWakeService", isOn);
          if (isOn) void startCallWakeService();
          else stopCallWakeService();
        }}
      />
    </>
  );
}
