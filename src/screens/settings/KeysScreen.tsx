/*
 * Shows the user's own identity: its id, a short fingerprint of the public key, and facts about
 * the key. The id and the fingerprint can be copied by a press, the other rows only read. Without
 * an identity a single line of text takes the place of the sections.
 */
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Icon } from "@/components/Icon";
import { Row } from "@/components/Row";
import { Section } from "@/components/Section";
import { themedAlert } from "@/components/themedAlert";
import { writtenTime } from "@/i18n/writtenTime";
import { copySensitiveText } from "@/platform/clipboard/copying";
import { useIdentity } from "@/store/identity";
import { useTheme } from "@/theme";
import { SettingsPage } from "./SettingsPage";

/** A form of the key itself that can be compared at a glance. */
export const formatFingerprint = (publicKeyB64: string): string =>
  publicKeyB64
    .replace(/[^A-Za-z0-9]/g, "")
    .slice(0, 20)
    .toUpperCase()
    .replace(/(.{4})(?=.)/g, "$1 ");

/** What may be known of the own identity. */
export function KeysScreen({ onBack }: { onBack: () => void }) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const identity = useIdentity((s) => s.identity);
  const say = (key: string) => translate(`keys.${key}`);
  // The alert follows only a copy that succeeded. The empty second handler keeps a failed one from
  // surfacing as an unhandled rejection.
  const copy = (text: string) =>
    void copySensitiveText(text).then(
      () => themedAlert(say("copied"), say("copiedDesc")),
      () => {},
    );

  // Only a copied row gets the icon and a press handler, so the two can't disagree. What is copied
  // is exactly the text on display, for the fingerprint with its spaces.
  const value = (label: string, text: string, { isCopied = false, isLast = false } = {}) => (
    <Row
      t={t}
      noBorder={isLast}
      label={say(label)}
      sub={text}
      trailing={isCopied ? <Icon name="Copy" size={18} color={t.textDim} /> : undefined}
      onPress={isCopied ? () => copy(text) : undefined}
    />
  );
  // This return stands after the hooks, which must run in the same order on each render, and lets
  // the code below rely on an identity.
  if (!identity) {
    return (
      <SettingsPage title={say("title")} onBack={onBack}>
        <AppText t={t} color={t.textDim} style={styles.nobody}>
          {say("noIdentity")}
        </AppText>
      </SettingsPage>
    );
  }
  // The fingerprint drops signs other than letters and digits, takes the first 20 and groups them
  // by four: "ab+cd/ef12" becomes "abcdef12" and then "ABCD EF12". The lookahead in its pattern
  // adds a space only where something follows, so none trails.
  return (
    <SettingsPage title={say("title")} onBack={onBack}>
      <Section t={t} label={say("identitySection")}>
        {value("orvelId", identity.orvelId, { isCopied: true })}
        {value("fingerprint", formatFingerprint(identity.publicKeyB64), {
          isCopied: true,
          isLast: true,
        })}
      </Section>
      <Section t={t} label={say("cryptoSection")}>
        {value("keyType", say("keyTypeValue"))}
        {value("createdAt", writtenTime(identity.createdAt, {}))}
        {value("keyStatus", say("keyStatusActive"), { isLast: true })}
      </Section>
      <Section t={t} label={say("safetySection")}>
        <View style={styles.safety}>
          <Icon name="Lock" size={20} color={t.accent} />
          <AppText t={t} kind="secondary" style={styles.grow}>
            {say("safetyInfo")}
          </AppText>
        </View>
      </Section>
    </SettingsPage>
  );
}

const styles = StyleSheet.create({
  nobody: { padding: 32, textAlign: "center" },
  safety: { flexDirection: "row", gap: 12, padding: 16 },
  grow: { flex: 1 },
});
