/*
 * Moves between three pages with two pieces of state: the own code, the scanner, and the
 * confirmation once somebody was added. `added` outranks `isScanning`, so a successful scan
 * reaches the confirmation without the scanner being switched off first. The screen's `onAdded` is
 * called when the user opens the chat from there, not at the moment of adding. A group invitation
 * skips the confirmation and goes straight to the caller.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { StyleSheet } from "react-native";
import { AppText } from "@/components/AppText";
import { Card } from "@/components/Card";
import { Page } from "@/components/Page";
import { PrimaryButton } from "@/components/PrimaryButton";
import { useCamera } from "@/components/useCamera";
import type { ParsedGroupInvite } from "@/net/inviteLinks";
import { useIdentity } from "@/store/identity";
import { useTheme } from "@/theme";
import type { Contact } from "@/types/contact";
import { OwnQRCode } from "../OwnQRCode";
import { AddedPage } from "./AddedPage";
import { ScanPage } from "./ScanPage";

interface QRScreenProps {
  onBack: () => void;
  onAdded: (contact: Contact) => void;
  onGroupInvite: (invite: ParsedGroupInvite) => void;
}

/** Two people who meet show each other their codes. */
export function QRScreen({ onBack, onAdded, onGroupInvite }: QRScreenProps) {
  // Setting this to false unmounts `ScanPage`, and with it the mark that a code was read, so the
  // next scan starts afresh.
  const [isScanning, setIsScanning] = useState(false);
  const [added, setAdded] = useState<Contact | null>(null);
  if (added) return <AddedPage contact={added} onOpenChat={() => onAdded(added)} />;
  return isScanning ? (
    <ScanPage
      onBack={onBack}
      onEnd={() => setIsScanning(false)}
      onAdded={setAdded}
      onGroupInvite={onGroupInvite}
    />
  ) : (
    <ShowPage onBack={onBack} onScan={() => setIsScanning(true)} />
  );
}

interface ShowPageProps {
  onBack: () => void;
  onScan: () => void;
}

function ShowPage({ onBack, onScan }: ShowPageProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  // Undefined while there is no identity; a dash is shown in its place.
  const orvelId = useIdentity((s) => s.identity?.orvelId);
  const { access, request } = useCamera();
  const scan = async () => {
    // With access granted, nothing is requested. Otherwise the user is asked first, and a refusal
    // leaves this page as it is. `absent` doesn't get here by a press, as the button is disabled
    // then.
    if (access === "granted" || (await request())) onScan();
  };
  return (
    <Page t={t} title={translate("addContact.myQrTitle")} onBack={onBack}>
      <AppText t={t} color={t.textDim}>
        {translate("addContact.showQrIntro")}
      </AppText>
      <OwnQRCode size={220} />
      <Card t={t} style={styles.id}>
        <AppText t={t} kind="label">
          {translate("addContact.yourOrvelId")}
        </AppText>
        <AppText t={t} kind="mono" selectable color={t.accent} style={styles.idText}>
          {orvelId ?? "—"}
        </AppText>
      </Card>
      <PrimaryButton
        t={t}
        label={translate("addContact.scanContactQr")}
        aria-label={translate("addContact.scanContactQrA11y")}
        disabled={access === "absent"}
        onPress={() => void scan()}
      />
    </Page>
  );
}

const styles = StyleSheet.create({
  id: { alignItems: "center" },
  idText: { fontSize: 20, lineHeight: 28 },
});
