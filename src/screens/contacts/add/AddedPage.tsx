/*
 * Confirms that a contact was added and leads on to the chat. The contact's `verified` flag steers
 * the look: accent tint, checked shield and verified badge when true; warning tint, plain shield,
 * the other badge and a hint when false. The page keeps no state and changes nothing itself, so
 * where the button leads is up to the caller.
 */
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { AppText } from "@/components/AppText";
import { Icon } from "@/components/Icon";
import { ScrollView } from "@/components/lists";
import { PrimaryButton } from "@/components/PrimaryButton";
import { useTheme } from "@/theme";
import type { Contact } from "@/types/contact";

interface AddedPageProps {
  contact: Contact;
  onOpenChat: () => void;
}

export function AddedPage({ contact, onOpenChat }: AddedPageProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  // The inset is added to the 32 of padding: with an inset of 34 the content ends 66 above the
  // lower edge.
  const { bottom } = useSafeAreaInsets();
  const { orvelId, verified } = contact;
  // One colour for disc, icon, border and badge text, so they can't disagree. The disc appends
  // `1f` as alpha, 31 of 255 or about 12 %, which works only with six-digit hex colours in the
  // theme.
  const tint = verified ? t.accent : t.warn;
  return (
    <ScrollView
      style={{ backgroundColor: t.bg }}
      contentContainerStyle={[styles.page, { paddingBottom: bottom + 32 }]}
    >
      <View style={[styles.disc, { backgroundColor: `${tint}1f` }]}>
        <Icon name={verified ? "ShieldCheck" : "Shield"} size={44} color={tint} />
      </View>
      <AppText t={t} kind="title" aria-live="polite">
        {translate("addContact.addedTitle")}
      </AppText>
      <AppText t={t} kind="mono" selectable>
        {orvelId}
      </AppText>
      <View style={[styles.badge, { borderColor: tint }]}>
        <AppText t={t} kind="label" color={tint}>
          {translate(verified ? "addContact.verifiedBadge" : "addContact.unverifiedBadge")}
        </AppText>
      </View>
      {verified ? null : (
        <AppText t={t} kind="secondary" style={styles.hint}>
          {translate("addContact.verifyHint")}
        </AppText>
      )}
      <PrimaryButton
        t={t}
        label={translate("addContact.openChat")}
        aria-label={translate("addContact.openChatA11y")}
        onPress={onOpenChat}
        style={styles.button}
      />
    </ScrollView>
  );
}

/**
 * `flexGrow` on the content centres a short page over the full height, while a longer one can
 * still outgrow the screen and scroll.
 */
const styles = StyleSheet.create({
  page: {
    flexGrow: 1,
    alignItems: "center",
    justifyContent: "center",
    gap: 16,
    paddingTop: 32,
    paddingHorizontal: 24,
  },
  disc: { width: 96, height: 96, borderRadius: 48, alignItems: "center", justifyContent: "center" },
  badge: { paddingHorizontal: 12, paddingVertical: 4, borderWidth: 1, borderRadius: 8 },
  hint: { textAlign: "center" },
  button: { marginTop: 16 },
});
