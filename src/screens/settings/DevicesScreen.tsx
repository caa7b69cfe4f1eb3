/*
 * Lists the desktops linked to the identity, revokes them and links new ones. useLinkedDevices
 * owns the list and the revoking, useDesktopLink the scanning and linking; the screen joins them
 * by giving the second a way to reload the first. Linking goes from the lock confirmation to the
 * scanner, whose code goes to link.readCode, and then through LinkDialog, where the user confirms
 * or cancels.
 */
import { useTranslation } from "react-i18next";
import { ActivityIndicator, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Card } from "@/components/Card";
import { EmptyState } from "@/components/EmptyState";
import { IconButton } from "@/components/IconButton";
import { PrimaryButton } from "@/components/PrimaryButton";
import { CodeScanner } from "@/screens/contacts/CodeScanner";
import { useTheme } from "@/theme";
import { useLockConfirm } from "../lock/useLockConfirm";
import { DeviceRow, OwnDeviceRow } from "./devices/DeviceRows";
import { LinkDialog } from "./devices/LinkDialog";
import { useDesktopLink } from "./devices/useDesktopLink";
import { useLinkedDevices } from "./devices/useLinkedDevices";
import { ScannerWindow } from "./ScannerWindow";
import { SettingsPage } from "./SettingsPage";

/** The desktops that share the identity. */
export function DevicesScreen({ onBack }: { onBack: () => void }) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { devices, isLoading, revokingId, load, handleRevoke } = useLinkedDevices();
  // The wrapper drops the promise of load, so the hook gets a plain callback and can't wait for
  // the list.
  const link = useDesktopLink(() => void load());
  const { confirm, element } = useLockConfirm();
  // Both the plus in the header and the button below the list come through here, so neither opens
  // the scanner without the confirmation. A refusal ends it silently.
  const openScanner = async () => {
    if (await confirm()) await link.handleOpenScanner();
  };
  // The spinner and the empty state both need an empty list, so a reload with known devices leaves
  // their rows standing. While one device is being revoked all rows are disabled, but only the one
  // whose id matches shows the progress. The header's label loses its leading "+ " because the
  // icon already draws the plus; a translation without it passes unchanged.
  return (
    <SettingsPage
      title={translate("devices.title")}
      onBack={onBack}
      right={
        <IconButton
          t={t}
          icon="Plus"
          label={translate("devices.linkDesktopBtn").replace("+ ", "")}
          onPress={() => void openScanner()}
        />
      }
    >
      <View style={styles.content}>
        <Card t={t}>
          <AppText t={t} kind="secondary">
            {translate("devices.infoDesc")}
          </AppText>
        </Card>
        {link.fault ? (
          <Card t={t} style={{ borderColor: t.danger }}>
            <AppText t={t} role="alert" numberOfLines={4} color={t.danger}>
              {link.fault}
            </AppText>
          </Card>
        ) : null}
        <OwnDeviceRow />
        {devices.length === 0 && isLoading ? <ActivityIndicator color={t.accent} /> : null}
        {devices.length === 0 && !isLoading ? (
          <EmptyState
            t={t}
            icon="Monitor"
            title={translate("devices.emptyTitle")}
            text={translate("devices.emptyDesc")}
          />
        ) : null}
        {devices.map((device) => (
          <DeviceRow
            key={device.id}
            device={device}
            isRevoking={device.id === revokingId}
            disabled={revokingId !== null}
            onRevoke={() => handleRevoke(device)}
          />
        ))}
        <PrimaryButton
          t={t}
          label={translate("devices.linkDesktopBtn")}
          onPress={() => void openScanner()}
        />
      </View>
      {element}
      <ScannerWindow
        visible={link.isScanning}
        title={translate("devices.title")}
        onClose={link.closeScanner}
      >
        <CodeScanner
          size={240}
          onCode={link.readCode}
          note={translate("devices.pointAtDesktopQr")}
        />
      </ScannerWindow>
      <LinkDialog
        pendingLink={link.pendingLink}
        isLinking={link.isLinking}
        onCancel={link.handleCancelLink}
        onConfirm={() => void link.handleConfirmLink()}
      />
    </SettingsPage>
  );
}

const styles = StyleSheet.create({ content: { gap: 12, padding: 16 } });
