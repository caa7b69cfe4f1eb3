/*
 * Presents the user's own identity as a QR code, an ID, numbered words and a hex fingerprint, for
 * somebody else to check. Words and fingerprint are derived from the same public key bytes, so
 * they can't drift apart. The link to share comes separately from useOwnLink and, while it is
 * missing, keeps the share button disabled. That button only sets isSharing; the sheet is part of
 * the page all the time and takes its visibility from there.
 */
import { useMemo, useState } from "react";
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { ButtonRow } from "@/components/ButtonRow";
import { Page } from "@/components/Page";
import { PrimaryButton } from "@/components/PrimaryButton";
import { ShareLinkSheet } from "@/components/ShareLinkSheet";
import { fingerprintHex, fingerprintWords } from "@/crypto/fingerprints";
import type { Identity } from "@/crypto/identity";
import { encodeIdentityLink } from "@/net/inviteLinks";
import { useTheme } from "@/theme";
import { whereToPasteContact } from "../buildInviteMessage";
import { OwnQRCode } from "../OwnQRCode";
import { useOwnLink } from "../ownAddress";
import { SafetyWords } from "./SafetyWords";
import { ScanButton } from "./ScanButton";

interface OwnViewProps {
  /**
   * Required, so the caller can show this view only once there is an identity.
   */
  identity: Identity;
  onBack: () => void;
  onScan: () => void;
}

/** What the user reads out, or shows, to somebody who verifies them. */
export function OwnView({ identity, onBack, onScan }: OwnViewProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const [isSharing, setIsSharing] = useState(false);
  // May be falsy, which the share button checks for; the sheet gets the value as it is.
  const link = useOwnLink(encodeIdentityLink);
  const { publicKey, orvelId } = identity;
  // Tied to the key bytes, so opening or closing the share sheet, which renders this view again,
  // doesn't derive the words anew.
  const words = useMemo(() => fingerprintWords(publicKey), [publicKey]);
  // Joined into one text with blanks, so that it can be selected as a whole: the parts "AB" and
  // "CD" would give "AB CD".
  const fingerprint = useMemo(() => fingerprintHex(publicKey).join(" "), [publicKey]);
  return (
    <Page t={t} title={translate("verify.title")} onBack={onBack}>
      <AppText t={t} color={t.textDim}>
        {translate("verify.desc")}
      </AppText>
      <OwnQRCode size={220} themed />
      <AppText t={t} kind="mono" selectable style={styles.id}>
        {orvelId}
      </AppText>
      <SafetyWords t={t} words={words} note={translate("verify.ownWords")} />
      <View style={styles.fingerprint}>
        <AppText t={t} kind="label">
          {translate("verify.keyFingerprint")}
        </AppText>
        <AppText t={t} kind="mono" selectable>
          {fingerprint}
        </AppText>
      </View>
      <ButtonRow>
        <ScanButton t={t} onPress={onScan} style={styles.button} />
        <PrimaryButton
          t={t}
          label={translate("verify.shareContact")}
          aria-label={translate("verify.shareContactLabel")}
          disabled={!link}
          onPress={() => setIsSharing(true)}
          style={styles.button}
        />
      </ButtonRow>
      <ShareLinkSheet
        visible={isSharing}
        onClose={() => setIsSharing(false)}
        title={translate("verify.shareTitle")}
        link={link}
        ifNotOpened={whereToPasteContact(translate)}
      />
    </Page>
  );
}

const styles = StyleSheet.create({
  id: { textAlign: "center" },
  fingerprint: { gap: 8 },
  button: { flexGrow: 1, paddingHorizontal: 12 },
});
