/*
 * Shows the words derived from a contact's stored public key, along with the user's own QR code,
 * and lets the user mark the contact as verified after comparing. The key goes through wordsOf,
 * and an empty result does two things: it puts a notice in place of the words and disables the
 * marking. Marking writes to the contacts store first and leaves the screen only when the alert's
 * button is pressed. Scanning and the view of the own words are left to the caller's callbacks.
 */
import { useMemo } from "react";
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { ButtonRow } from "@/components/ButtonRow";
import { GhostButton } from "@/components/GhostButton";
import { Icon } from "@/components/Icon";
import { Page } from "@/components/Page";
import { PrimaryButton } from "@/components/PrimaryButton";
import { themedAlert } from "@/components/themedAlert";
import { fingerprintWords } from "@/crypto/fingerprints";
import { useContacts } from "@/store/contacts";
import { useTheme } from "@/theme";
import type { Contact } from "@/types/contact";
import { tryFromB64 } from "@/utils/encoding";
import { OwnQRCode } from "../OwnQRCode";
import { SafetyWords } from "./SafetyWords";
import { ScanButton } from "./ScanButton";

interface ContactViewProps {
  contact: Contact;
  onBack: () => void;
  onScan: () => void;
  onShowOwn: () => void;
}

/**
 * An empty list stands for "no usable key". The check covers a failed decoding as well as a key of
 * zero bytes, so fingerprintWords gets at least one byte.
 */
function wordsOf(publicKeyB64: string): string[] {
  const key = tryFromB64(publicKeyB64);
  return key?.length ? fingerprintWords(key) : [];
}

/** The words of the key that this phone has stored for a contact. */
export function ContactView({ contact, onBack, onScan, onShowOwn }: ContactViewProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { orvelId, name, publicKeyB64, verified } = contact;
  // Tied to the key and not to the contact, so a new contact object with the same key, as after
  // marking, doesn't derive the words again.
  const words = useMemo(() => wordsOf(publicKeyB64), [publicKeyB64]);
  const markVerified = async () => {
    // If this rejects, the alert below isn't reached, so the user isn't told of a verification
    // that wasn't stored.
    await useContacts.getState().markVerified(orvelId, true);
    themedAlert(translate("verify.markedTitle"), translate("verify.markedDesc", { name }), [
      { text: translate("common.ok"), onPress: onBack },
    ]);
  };
  // Being verified only adds the badge and leaves both buttons as they are. What disables the
  // marking is a lack of words, since there is then nothing to compare.
  return (
    <Page t={t} title={translate("verify.titleOf", { name })} onBack={onBack}>
      <AppText t={t} color={t.textDim}>
        {translate("verify.compareDesc")}
      </AppText>
      <View style={styles.own}>
        <OwnQRCode size={200} themed />
        <GhostButton
          t={t}
          full={false}
          label={translate("addContact.myQrTitle")}
          onPress={onShowOwn}
          style={styles.centred}
        />
      </View>
      {words.length ? (
        <SafetyWords
          t={t}
          words={words}
          note={translate("verify.theirWords", {
            name,
            button: translate("addContact.myQrTitle"),
          })}
        />
      ) : (
        <AppText t={t} color={t.textDim} style={styles.unavailable}>
          {translate("verify.keyUnavailable")}
        </AppText>
      )}
      {verified ? (
        <View style={styles.verified}>
          <Icon name="ShieldCheck" size={20} color={t.accent} />
          <AppText t={t} kind="label" color={t.accent}>
            {translate("verify.alreadyVerified")}
          </AppText>
        </View>
      ) : null}
      <ButtonRow>
        <ScanButton t={t} onPress={onScan} style={styles.button} />
        <PrimaryButton
          t={t}
          label={translate("verify.markVerified")}
          disabled={words.length === 0}
          onPress={() => void markVerified().catch(() => {})}
          style={styles.button}
        />
      </ButtonRow>
    </Page>
  );
}

const styles = StyleSheet.create({
  own: { gap: 12 },
  centred: { alignSelf: "center" },
  unavailable: { textAlign: "center" },
  verified: { flexDirection: "row", alignItems: "center", justifyContent: "center", gap: 8 },
  button: { flexGrow: 1, paddingHorizontal: 12 },
});
