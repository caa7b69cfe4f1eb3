/*
 * Offers a switch that hands the waking of this app to a distributor, another app on the phone.
 * Switching on lists the distributors and chooses one, switching off leaves it, and after either
 * the stored choice is read again. The switch shows that choice and not the press itself, so it
 * stays off if nothing was chosen.
 */
import { useCallback, useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { Icon } from "@/components/Icon";
import { Toggle } from "@/components/Toggle";
import { themedAlert } from "@/components/themedAlert";
import { useMounted } from "@/components/useMounted";
import {
  distributorName,
  isUnifiedPushAvailable,
  listDistributors,
} from "@/notifications/unifiedPush";
import {
  chooseDistributor,
  leaveDistributor,
  shownDistributor,
} from "@/notifications/unifiedPushChoice";
import type { ThemePalette } from "@/theme";

interface UnifiedPushToggleProps {
  t: ThemePalette;
  noBorder?: boolean;
}

/** Which other app wakes this one. Only where the phone has the module for it. */
export function UnifiedPushToggle(props: UnifiedPushToggleProps) {
  // The hooks sit in the inner component, so none of them run where the module is absent.
  return isUnifiedPushAvailable() ? <AvailableToggle {...props} /> : null;
}

function AvailableToggle({ t, noBorder }: UnifiedPushToggleProps) {
  const { t: translate } = useTranslation();
  // Package name of the distributor, or null for none. It is null until the first read is done, so
  // the switch starts as off.
  const [chosen, setChosen] = useState<string | null>(null);
  const isMounted = useMounted();
  const readAgain = useCallback(async () => {
    const distributor = await shownDistributor();
    // The read may end after the page is closed.
    if (isMounted.current) setChosen(distributor);
  }, [isMounted]);
  // void matters here: an effect may return only a cleanup function, not a promise.
  useEffect(() => void readAgain(), [readAgain]);

  const enable = (packageName: string) => chooseDistributor(packageName, translate).then(readAgain);
  const switchOn = async () => {
    // An empty list leaves first undefined and leads to the explaining alert. One entry is chosen
    // without asking; with two or more, the user picks.
    const [first, ...others] = await listDistributors();
    if (!first) {
      themedAlert(translate("privacy.upNoneTitle"), translate("privacy.upNoneBody"));
    } else if (others.length === 0) {
      await enable(first);
    } else {
      // One button for each distributor. Nothing is chosen until one is pressed.
      const buttons = [first, ...others].map((packageName) => ({
        text: distributorName(packageName),
        onPress: () => void enable(packageName),
      }));
      themedAlert(translate("privacy.upPickTitle"), translate("privacy.upPickBody"), buttons);
    }
  };
  const switchOff = () => leaveDistributor().then(readAgain);
  return (
    <Toggle
      t={t}
      noBorder={noBorder}
      icon={<Icon name="Bell" color={t.textDim} />}
      label={translate("privacy.upLabel")}
      sub={
        chosen
          ? translate("privacy.upSubOn", { name: distributorName(chosen) })
          : translate("privacy.upSubOff")
      }
      value={chosen !== null}
      onChange={(isOn) => void (isOn ? switchOn() : switchOff())}
    />
  );
}
