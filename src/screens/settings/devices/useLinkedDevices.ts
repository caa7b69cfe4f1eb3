import { useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { themedAlert } from "@/components/themedAlert";
import { useMounted } from "@/components/useMounted";
import { ProfileChangedError } from "@/db/profileWork";
import {
  fetchDevices,
  knownDevices,
  type LinkedDevice,
  revokeDevice,
} from "@/socket/linkedDevices";
import { onLogin } from "@/socket/relaySocket";
import { useIdentity } from "@/store/identity";
import { faultText } from "./faultText";

/** The desktops on the list, and what can be done with one. */
export function useLinkedDevices() {
  const { t: translate } = useTranslation();
  const [devices, setDevices] = useState<readonly LinkedDevice[]>([]);
  const [isLoading, setLoading] = useState(true);
  const [revokingId, setRevokingId] = useState<string | null>(null);
  const mounted = useMounted();

  /** Shows what was known last until the relay answers. */
  const load = async () => {
    const { identity } = useIdentity.getState();
    const show = (list: readonly LinkedDevice[]) => mounted.current && setDevices(list);
    setLoading(true);
    await knownDevices.read().then(show, () => {});
    if (identity) await fetchDevices(identity).then(show, () => {});
    if (mounted.current) setLoading(false);
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: when the page opens, and with each login
  useEffect(() => {
    void load();
    return onLogin(() => void load());
  }, []);

  const doRevoke = async ({ id }: LinkedDevice) => {
    const { identity } = useIdentity.getState();
    if (!identity) return;
    setRevokingId(id);
    try {
      await revokeDevice(identity, id);
      if (mounted.current) setDevices((list) => list.filter((device) => device.id !== id));
    } catch (error) {
      if (error instanceof ProfileChangedError) return; // nothing that another one may hear of
      themedAlert(translate("common.error"), faultText(error, translate));
      void load(); // the relay may have done it all the same
    }
    if (mounted.current) setRevokingId(null);
  };

  const handleRevoke = (device: LinkedDevice) =>
    themedAlert(
      translate("devices.revokeDeviceTitle"),
      translate("devices.revokeDeviceConfirm", { name: device.name ?? device.id }),
      [
        { text: translate("common.cancel"), style: "cancel" },
        {
          text: translate("devices.revoke"),
          style: "destructive",
          onPress: () => void doRevoke(device),
        },
      ],
    );

  return { devices, isLoading, revokingId, load, handleRevoke };
}
