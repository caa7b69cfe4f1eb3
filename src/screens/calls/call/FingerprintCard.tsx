/*
 * Shows the fingerprint of a call's session, or a note that it is still pending. `Fingerprint`
 * sets the text itself and is also used by the dialog for verifying.
 */
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Icon } from "@/components/Icon";
import { VAULT_DARK as t } from "@/theme";

/** What the two people can read to each other while they talk. */
export function FingerprintCard({ fingerprint }: { fingerprint: string | null }) {
  const { t: translate } = useTranslation();
  // The check mark appears as soon as there is a fingerprint. It does not say that the two people
  // have compared it, and nothing here records that.
  return (
    <View style={styles.card}>
      <View style={styles.title}>
        <AppText t={t} kind="label">
          {translate("call.sessionFingerprintTitle")}
        </AppText>
        {fingerprint ? <Icon name="Check" size={14} color={t.accent} /> : null}
      </View>
      {fingerprint ? (
        <>
          <Fingerprint text={fingerprint} />
          <AppText t={t} kind="caption" style={styles.centred}>
            {translate("call.fingerprintDesc")}
          </AppText>
        </>
      ) : (
        <AppText t={t} kind="caption" style={styles.centred}>
          {translate("call.fingerprintPending")}
        </AppText>
      )}
    </View>
  );
}

/**
 * Expects the 39 characters that `sessionFingerprint` builds: eight groups of four with seven
 * spaces. The first line takes characters 0 to 18, the space at 19 gives way to the line break,
 * and the second begins at 20: "9427 285D 4D25 DCEC" over "874A 8C96 BB81 79C7". Other group sizes
 * would need other cuts. The spoken label gets the text without the break.
 */
export function Fingerprint({ text }: { text: string }) {
  const { t: translate } = useTranslation();
  return (
    <AppText
      t={t}
      kind="mono"
      selectable
      color={t.accent}
      maxFontSizeMultiplier={1.5}
      aria-label={translate("call.fingerprintA11y", { fingerprint: text })}
      style={styles.fingerprint}
    >
      {inTwoLines(text)}
    </AppText>
  );
}

/** Four groups each, however wide the phone is. */
const inTwoLines = (text: string): string => `${text.slice(0, 19)}\n${text.slice(20)}`;

/**
 * The card's black is half clear, so what lies behind shows through while the text keeps a dark
 * ground.
 */
const styles = StyleSheet.create({
  card: {
    alignItems: "center",
    gap: 6,
    padding: 12,
    borderRadius: t.radius,
    borderWidth: 1,
    borderColor: t.border,
    backgroundColor: "rgba(0,0,0,0.55)",
  },
  title: { flexDirection: "row", alignItems: "center", gap: 6 },
  centred: { textAlign: "center" },
  fingerprint: { textAlign: "center", letterSpacing: 1 },
});
