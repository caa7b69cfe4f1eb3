/*
 * Shows a newly made identity: its id, its fingerprint in groups and, once useDid yields one, its
 * decentralized id. The identity may still be null when the page opens, so dashes and dots hold
 * the places until the prop brings the real values. The page keeps no state of its own; it offers
 * only copying the id and going on.
 */
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { IconButton } from "@/components/IconButton";
import { PrimaryButton } from "@/components/PrimaryButton";
import { fingerprintHex } from "@/crypto/fingerprints";
import type { Identity } from "@/crypto/identity";
import { copySensitiveText } from "@/platform/clipboard/copying";
import { useTheme } from "@/theme";
import { useDid } from "../useDid";
import { Stage } from "./Stage";

/**
 * Holds the place of the fingerprint, so that the card keeps its grid of groups while there is no
 * key to compute one from.
 */
const NO_GROUPS = Array.from({ length: 8 }, () => "····");

interface NewIdentityProps {
  /** Null while it is still being made. */
  identity: Identity | null;
  /**
   * The button is not disabled while identity is null, so the caller has to cope with going on
   * before the identity is there.
   */
  onContinue: () => void;
}

export function NewIdentity({ identity, onContinue }: NewIdentityProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  // As long as this is empty the second card is left out altogether, rather than shown with a
  // blank.
  const did = useDid(identity);
  // Computed from the public key itself, not from the id shown above it, and again on each render,
  // so it follows the identity without an effect.
  const groups = identity ? fingerprintHex(identity.publicKey) : NO_GROUPS;
  // These colours and the radius follow the theme and so can't be part of the static styles below.
  // Both cards lay this over styles.card.
  const card = { backgroundColor: t.surface, borderColor: t.border, borderRadius: t.radius };
  return (
    <Stage
      buttons={
        <>
          <AppText t={t} kind="secondary" style={styles.centred}>
            {translate("onboarding.identityWarning")}
          </AppText>
          <PrimaryButton t={t} label={translate("onboarding.continueBtn")} onPress={onContinue} />
        </>
      }
    >
      <AppText t={t} kind="label" color={t.accent}>
        {translate("onboarding.yourIdentityLabel")}
      </AppText>
      <AppText t={t} kind="title" aria-live="polite" style={styles.title}>
        {translate("onboarding.identityTitle")}
      </AppText>
      <View style={[styles.card, card]}>
        <AppText t={t} kind="label">
          {translate("onboarding.orvelIdLabel")}
        </AppText>
        <View style={styles.idRow}>
          <AppText t={t} kind="mono" selectable testID="own-id" color={t.accent} style={styles.id}>
            {identity?.orvelId ?? "— — —"}
          </AppText>
          {identity ? <CopyButton text={identity.orvelId} /> : null}
        </View>
        <AppText t={t} kind="label">
          {translate("onboarding.fingerprintLabel")}
        </AppText>
        <View style={styles.groups}>
          {groups.map((group, place) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: the groups have no other name
            <View key={place} style={[styles.group, { backgroundColor: t.surface2 }]}>
              <AppText t={t} kind="mono" style={styles.centred}>
                {group}
              </AppText>
            </View>
          ))}
        </View>
      </View>
      {did ? (
        <View style={[styles.card, card]}>
          <AppText t={t} kind="label">
            {translate("onboarding.decentralizedIdLabel")}
          </AppText>
          <AppText t={t} kind="mono" selectable numberOfLines={2} style={styles.did}>
            {did}
          </AppText>
          <AppText t={t} kind="secondary">
            {translate("onboarding.didDescription")}
          </AppText>
        </View>
      ) : null}
    </Stage>
  );
}

/**
 * Mounted only when there is an identity, so text is a real id and not the dashes. A failed copy
 * is passed over in silence; the id beside the button is selectable and can still be copied by
 * hand.
 */
function CopyButton({ text }: { text: string }) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  return (
    <IconButton
      t={t}
      icon="Copy"
      label={translate("messageActions.copy")}
      onPress={() => void copySensitiveText(text).catch(() => {})}
    />
  );
}

/**
 * A group's basis of 21% puts four in a row: they take 84%, which leaves room for three gaps of 8
 * on a phone's width, while a fifth would make 105% and wraps. flexGrow then shares out what is
 * left.
 */
const styles = StyleSheet.create({
  title: { fontSize: 28, lineHeight: 34 },
  centred: { textAlign: "center" },
  card: { gap: 10, padding: 16, borderWidth: 1 },
  idRow: { flexDirection: "row", alignItems: "center", justifyContent: "space-between" },
  id: { flexShrink: 1, fontSize: 22, lineHeight: 30 },
  groups: { flexDirection: "row", flexWrap: "wrap", gap: 8 },
  group: { flexGrow: 1, flexBasis: "21%", paddingVertical: 8, borderRadius: 8 },
  did: { fontSize: 12, lineHeight: 18 },
});
