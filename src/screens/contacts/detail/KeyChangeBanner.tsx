/*
 * Warns that a contact's key has changed and offers ways to go on. Verifying again is left to the
 * caller, while accepting the new key needs a second confirmation and then goes to the contacts
 * store. The banner holds no state, so whether it is on screen is for the caller to decide.
 */
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Button } from "@/components/Button";
import { GhostButton } from "@/components/GhostButton";
import { Told } from "@/components/Told";
import { themedAlert } from "@/components/themedAlert";
import { keyMatchesOrvelId } from "@/crypto/orvelId";
import { useContacts } from "@/store/contacts";
import { useTheme } from "@/theme";
import type { Contact } from "@/types/contact";

interface KeyChangeBannerProps {
  contact: Contact;
  /**
   * The key that the relay names now. The same value is checked against the contact's ID and,
   * after the question, handed to the store.
   */
  changedKey: string;
  onVerify: () => void;
}

/** The contact's relay names another key than the one that is stored. */
export function KeyChangeBanner({ contact, changedKey, onVerify }: KeyChangeBannerProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { orvelId } = contact;
  // Doesn't check the key itself. It relies on being reachable only through the button that is
  // drawn when keyMatchesOrvelId holds, so another way to call it needs that check too.
  const trust = () =>
    themedAlert(
      translate("contactDetail.trustAnywayTitle"),
      translate("contactDetail.trustAnywayDesc"),
      [
        { text: translate("common.cancel"), style: "cancel" },
        {
          text: translate("contactDetail.trustBtn"),
          // Confirms the key from the render that opened the question, even if the prop changes
          // while the alert is open. A failure is swallowed.
          onPress: () =>
            void useContacts
              .getState()
              .confirmKeyChange(orvelId, changedKey)
              .catch(() => {}),
        },
      ],
    );
  // Translated once and used twice, so that the words given to Told and those on the screen can't
  // drift apart.
  const title = translate("contactDetail.keyChangedTitle");
  const text = translate("contactDetail.keyChangedDesc");
  // The suffix 1a is an alpha of 26 out of 255, about 10 percent. Appending it works only as long
  // as the theme gives the danger colour as six hex digits.
  return (
    <Told words={`${title}. ${text}`}>
      <View
        role="alert"
        style={[
          styles.banner,
          { borderColor: t.danger, backgroundColor: `${t.danger}1a`, borderRadius: t.radius },
        ]}
      >
        <View style={styles.title}>
          <View style={[styles.badge, { backgroundColor: t.danger }]}>
            <AppText t={t} kind="strong" color="#ffffff">
              !
            </AppText>
          </View>
          <AppText t={t} kind="strong" color={t.danger} style={styles.grow}>
            {title}
          </AppText>
        </View>
        <AppText t={t} kind="secondary" color={t.text}>
          {text}
        </AppText>
        <View style={styles.buttons}>
          <Button
            t={t}
            label={translate("contactDetail.reVerify")}
            ink="#ffffff"
            look={{ backgroundColor: t.danger }}
            onPress={onVerify}
            style={styles.button}
          />
          {/* A relay can name any key. One that doesn't fit the contact's ID isn't offered at all. */}
          {keyMatchesOrvelId(changedKey, orvelId) ? (
            <GhostButton
              t={t}
              label={translate("contactDetail.trustAnyway")}
              onPress={trust}
              style={styles.button}
            />
          ) : null}
        </View>
      </View>
    </Told>
  );
}

/**
 * A radius of 14 is half of 28, which makes the badge a circle. Both buttons have flex 1, so they
 * share the row equally, and the verify button fills it when it stands alone.
 */
const styles = StyleSheet.create({
  banner: { gap: 10, padding: 16, borderWidth: 1 },
  title: { flexDirection: "row", alignItems: "center", gap: 10 },
  badge: {
    width: 28,
    height: 28,
    borderRadius: 14,
    alignItems: "center",
    justifyContent: "center",
  },
  grow: { flex: 1 },
  buttons: { flexDirection: "row", gap: 10 },
  button: { flex: 1, paddingHorizontal: 8 },
});
