/*
 * Shows the fingerprint of a contact's stored key, the state of its verification and the buttons
 * to verify or to take that back. The fingerprint is computed from the contact's base64 key, while
 * the state combines the contact's verified flag with the caller's word on a changed key.
 * Verifying is left to the caller; revoking asks first and then writes to the contacts store.
 */
import { useMemo } from "react";
import { useTranslation } from "react-i18next";
import { Pressable, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { TOUCH_SIZE } from "@/components/metrics";
import { Section } from "@/components/Section";
import { themedAlert } from "@/components/themedAlert";
import { fingerprintHex } from "@/crypto/fingerprints";
import { useContacts } from "@/store/contacts";
import { useTheme } from "@/theme";
import type { Contact } from "@/types/contact";
import { tryFromB64 } from "@/utils/encoding";

interface PublicKeySectionProps {
  contact: Contact;
  /** The contact's relay names another key. */
  isChanged: boolean;
  /**
   * Offered in every state, also for a contact who is already verified.
   */
  onVerify: () => void;
}

/**
 * Text that can't be decoded and a key of zero bytes both give an empty list, for which the
 * section draws no fingerprint at all instead of a misleading one.
 */
function groupsOf(publicKeyB64: string): string[] {
  const key = tryFromB64(publicKeyB64);
  return key?.length ? fingerprintHex(key) : [];
}

/** The key that this phone has stored, and how sure it is that it is the contact's. */
export function PublicKeySection({ contact, isChanged, onVerify }: PublicKeySectionProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { orvelId, publicKeyB64, verified } = contact;
  // Other redraws, such as one for a new verified flag, reuse the fingerprint; only another key
  // computes it again.
  const groups = useMemo(() => groupsOf(publicKeyB64), [publicKeyB64]);
  // A changed key outranks verification: with isChanged and verified both true, the warning shows
  // and not the verified text. The link to revoke depends on verified alone, so it stays there in
  // that case.
  const [state, ink] = isChanged
    ? ["contactDetail.keyChanged", t.danger]
    : verified
      ? ["contactDetail.verified", t.accent]
      : ["contactDetail.notVerified", t.warn];
  // Only asks; the flag is untouched until the destructive button is pressed.
  const revoke = () =>
    themedAlert(
      translate("contactDetail.revokeVerifiedTitle"),
      translate("contactDetail.revokeVerifiedDesc"),
      [
        { text: translate("common.cancel"), style: "cancel" },
        {
          text: translate("contactDetail.revokeBtn"),
          style: "destructive",
          // A failed write is swallowed, and the section keeps showing the contact as verified,
          // since it draws from the prop.
          onPress: () =>
            void useContacts
              .getState()
              .markVerified(orvelId, false)
              .catch(() => {}),
        },
      ],
    );
  // The groups stand in two lines, the first four and the rest: eight make 4 and 4. An empty line
  // is left out, so an unreadable key leaves no gap.
  return (
    <Section t={t} label={translate("contactDetail.publicKeySection")}>
      <View style={styles.content}>
        {[groups.slice(0, 4), groups.slice(4)].map((row) =>
          row.length > 0 ? (
            <AppText key={row.join()} t={t} kind="mono" style={styles.groups}>
              {row.join("  ")}
            </AppText>
          ) : null,
        )}
        <View style={styles.state}>
          <AppText t={t} kind="label" color={ink} style={styles.stateText}>
            {translate(state)}
          </AppText>
          <Pressable
            role="button"
            aria-label={translate("contactDetail.verifyIdentity")}
            onPress={onVerify}
            style={({ pressed }) => [
              styles.verify,
              { borderColor: t.borderStrong, borderRadius: t.radius },
              pressed && { backgroundColor: t.surface2 },
            ]}
          >
            <AppText t={t} kind="label" color={t.text}>
              {translate("contactDetail.verifyIdentity")}
            </AppText>
          </Pressable>
        </View>
        {verified ? (
          <Pressable role="button" onPress={revoke} style={styles.revoke}>
            <AppText t={t} kind="secondary" style={styles.link}>
              {translate("contactDetail.revokeVerified")}
            </AppText>
          </Pressable>
        ) : null}
      </View>
    </Section>
  );
}

/**
 * The state row wraps, so a long translation pushes the verify button onto the next line instead
 * of squeezing it.
 */
const styles = StyleSheet.create({
  content: { gap: 4, paddingHorizontal: 16, paddingTop: 14, paddingBottom: 8 },
  groups: { fontSize: 17, lineHeight: 26 },
  state: {
    flexDirection: "row",
    flexWrap: "wrap",
    alignItems: "center",
    gap: 12,
    paddingVertical: 6,
  },
  stateText: { flexGrow: 1 },
  verify: {
    justifyContent: "center",
    minHeight: TOUCH_SIZE,
    paddingHorizontal: 14,
    borderWidth: 1,
  },
  revoke: { alignSelf: "flex-start", justifyContent: "center", minHeight: TOUCH_SIZE },
  link: { textDecorationLine: "underline" },
});
