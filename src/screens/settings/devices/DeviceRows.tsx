/*
 * Draws the list of devices: this phone, and the desktops that are linked to it. Both kinds of row
 * fill the same card, which takes an icon, a name, optional lines below it and whatever stands at
 * the end of the line. The rows hold no state; the parent tells them which desktop is being
 * revoked and does the revoking.
 */
import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import { ActivityIndicator, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Card } from "@/components/Card";
import { GhostButton } from "@/components/GhostButton";
import { Icon } from "@/components/Icon";
import type { IconName } from "@/components/icons";
import { writtenTime } from "@/i18n/writtenTime";
import { systemVersion } from "@/platform/deviceNames";
import type { LinkedDevice } from "@/socket/linkedDevices";
import { useTheme } from "@/theme";

/**
 * Without a version, trimming leaves plain "Android" with no blank behind it.
 */
const currentDeviceOS = (): string => `Android ${systemVersion()}`.trim();

function formatLinkedAt(linkedAt: number | string): string {
  const parts = { month: "short", day: "numeric", hour: "2-digit", minute: "2-digit" } as const;
  // Numbers are taken as milliseconds, texts as dates. An unreadable text such as "soon" becomes
  // NaN here; whenever `writtenTime` gives an empty text, the value is shown as it came.
  return writtenTime(new Date(linkedAt).getTime(), parts) || String(linkedAt);
}

export function OwnDeviceRow() {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  return (
    <DeviceCard
      icon="Smartphone"
      name={translate("devices.ownName")}
      sub={`${currentDeviceOS()} · ${translate("devices.activeNow")}`}
      badge={translate("devices.thisDevice")}
    >
      <View style={[styles.dot, { backgroundColor: t.accent }]} />
    </DeviceCard>
  );
}

interface DeviceRowProps {
  device: LinkedDevice;
  /**
   * Puts a spinner in the place of the button.
   */
  isRevoking: boolean;
  /**
   * Keeps the button in view but takes no press.
   */
  disabled: boolean;
  onRevoke: () => void;
}

export function DeviceRow({ device, isRevoking, disabled, onRevoke }: DeviceRowProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  // The id stands in only for a name that is undefined; an empty name stays empty.
  const { id, name = id, linkedAt } = device;
  // Compared with undefined, so that 0 still counts as a time. Without a time, `sub` is undefined
  // and the card leaves that line out.
  const time = linkedAt === undefined ? undefined : formatLinkedAt(linkedAt);
  return (
    <DeviceCard icon="Monitor" name={name} sub={time && translate("devices.linkedAt", { time })}>
      {isRevoking ? (
        <ActivityIndicator size="small" color={t.accent} style={styles.spinner} />
      ) : (
        <GhostButton
          t={t}
          full={false}
          disabled={disabled}
          label={translate("devices.revoke")}
          aria-label={`${translate("devices.revoke")}: ${name}`}
          onPress={onRevoke}
          style={styles.button}
        />
      )}
    </DeviceCard>
  );
}

interface DeviceCardProps {
  icon: IconName;
  name: string;
  sub?: string;
  /**
   * Also turns the icon to the accent colour, which sets this phone apart from the desktops.
   */
  badge?: string;
  /** At the end of the line. */
  children: ReactNode;
}

function DeviceCard({ icon, name, sub, badge, children }: DeviceCardProps) {
  const { t } = useTheme();
  return (
    <Card t={t} style={styles.row}>
      <Icon name={icon} size={24} color={badge ? t.accent : t.textDim} />
      <View style={styles.texts}>
        <AppText t={t} kind="strong" numberOfLines={2}>
          {name}
        </AppText>
        {sub ? (
          <AppText t={t} kind="secondary" numberOfLines={2}>
            {sub}
          </AppText>
        ) : null}
        {badge ? (
          <AppText t={t} kind="label" color={t.accent}>
            {badge}
          </AppText>
        ) : null}
      </View>
      {children}
    </Card>
  );
}

/**
 * `minWidth: 0` lets the texts shrink, so a long name wraps or is cut instead of pushing the
 * button out of the row.
 */
const styles = StyleSheet.create({
  row: { flexDirection: "row", alignItems: "center", gap: 14, minHeight: 76, paddingRight: 12 },
  texts: { flex: 1, minWidth: 0, gap: 2 },
  dot: { width: 10, height: 10, marginRight: 8, borderRadius: 5 },
  button: { alignSelf: "center", minHeight: 48, paddingHorizontal: 14 },
  spinner: { width: 48 },
});
