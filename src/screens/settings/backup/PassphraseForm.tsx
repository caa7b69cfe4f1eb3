/*
 * Asks for the passphrase of a backup, to make one or to open one, and passes it to onConfirm once
 * it meets the rules. Making one also asks for it a second time and rates its strength as it is
 * typed. The form encrypts and decrypts nothing itself; that is left to the caller.
 */
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { GhostButton } from "@/components/GhostButton";
import { PrimaryButton } from "@/components/PrimaryButton";
import { TextField } from "@/components/TextField";
import { themedAlert } from "@/components/themedAlert";
import { useWriting } from "@/components/useWriting";
import { BACKUP_MIN_PASSPHRASE_LEN, ratePassphrase } from "@/crypto/backup";
import { type ThemePalette, useTheme } from "@/theme";

interface PassphraseFormProps {
  mode: "backup" | "restore";
  onCancel: () => void;
  /**
   * Called with a passphrase of at least the minimum length, which in backup mode was also typed
   * twice alike.
   */
  onConfirm: (passphrase: string) => void;
}

/**
 * Shared by the alert and the rating, so both name the same minimum. i18next picks the plural form
 * by count.
 */
const LENGTH = { count: BACKUP_MIN_PASSPHRASE_LEN };

export function PassphraseForm({ mode, onCancel, onConfirm }: PassphraseFormProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const typed = useWriting();
  const repeated = useWriting();
  const isBackup = mode === "backup";

  // Both the button and the keyboard's submit end here. A failed test shows an alert and leaves
  // the form open with its text, and onConfirm isn't called.
  const confirm = () => {
    const passphrase = typed.current();
    // Length is tested first and in both modes, so a short passphrase is turned down in restore
    // before any decryption is tried. The rating isn't asked here: a weak one that is long enough
    // goes through.
    if (passphrase.length < BACKUP_MIN_PASSPHRASE_LEN) {
      themedAlert(translate("backup.passphraseTooShort"), translate("backup.useAtLeast", LENGTH));
    } else if (isBackup && passphrase !== repeated.current()) {
      themedAlert(translate("backup.passphraseMismatch"), translate("backup.reEnterMismatch"));
    } else onConfirm(passphrase);
  };
  // In backup mode, submitting the first field does nothing, as the repetition is still to be
  // typed; the second field confirms. In restore mode the first field is the only one, so it
  // confirms itself.
  return (
    <>
      <AppText t={t} kind="heading">
        {translate(isBackup ? "backup.setPassTitle" : "backup.enterPassTitle")}
      </AppText>
      <AppText t={t} color={t.textDim}>
        {translate(isBackup ? "backup.setPassDesc" : "backup.enterPassDesc")}
      </AppText>
      <TextField
        t={t}
        autoFocus
        secure
        placeholder={translate("backup.passphraseLabel")}
        {...typed.field}
        onSubmit={isBackup ? undefined : confirm}
      />
      {isBackup ? (
        <>
          <TextField
            t={t}
            secure
            placeholder={translate("backup.confirmPass")}
            {...repeated.field}
            onSubmit={confirm}
          />
          <Strength t={t} passphrase={typed.text} />
        </>
      ) : null}
      <PrimaryButton
        t={t}
        label={translate(isBackup ? "backup.encryptBtn" : "backup.decryptBtn")}
        onPress={confirm}
      />
      <GhostButton t={t} label={translate("common.cancel")} onPress={onCancel} />
    </>
  );
}

function Strength({ t, passphrase }: { t: ThemePalette; passphrase: string }) {
  const { t: translate } = useTranslation();
  // The keys have to match the ratings that ratePassphrase gives, as its result is used as the
  // index below. A new rating needs an entry here.
  const looks = {
    too_short: { text: translate("backup.tooShort", LENGTH), color: t.danger },
    weak: { text: translate("backup.weak"), color: t.warn },
    fair: { text: translate("backup.fair"), color: t.accentDeep },
    strong: { text: translate("backup.strong"), color: t.accent },
  };
  const { text, color } = looks[ratePassphrase(passphrase)];
  return (
    <View style={styles.strength}>
      <AppText t={t} kind="secondary">
        {translate("backup.strength")}
      </AppText>
      <AppText t={t} kind="secondary" color={color} aria-live="polite" style={styles.rating}>
        {text}
      </AppText>
    </View>
  );
}

const styles = StyleSheet.create({
  strength: { flexDirection: "row", justifyContent: "space-between", gap: 12 },
  rating: { flexShrink: 1, textAlign: "right" },
});
