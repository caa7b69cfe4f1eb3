/*
 * Lets the user choose how long and how exactly to share a position, and sends it to a contact as
 * one text message that expires. `useLocated` turns the choice of precision into `located`, and
 * until that is there the button stays disabled. `share` then has `toShare` prepare the place,
 * puts it into words with `locationMessage`, sends it, and reports the outcome in an alert.
 * Choices live in this component, so they are gone once the screen is closed.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { ActivityIndicator, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Icon } from "@/components/Icon";
import { Page } from "@/components/Page";
import { PrimaryButton } from "@/components/PrimaryButton";
import { RadioRow } from "@/components/RadioRow";
import { PageSections, Section } from "@/components/Section";
import { Toggle } from "@/components/Toggle";
import { alertAfterWait, themedAlert } from "@/components/themedAlert";
import { useMounted } from "@/components/useMounted";
import { reasonOf } from "@/i18n/reasonOf";
import { sendText } from "@/socket/sendText";
import { useContacts, zeroTrustBlocks } from "@/store/contacts";
import { useIdentity } from "@/store/identity";
import { useTheme } from "@/theme";
import type { Contact } from "@/types/contact";
import {
  DURATION_KEYS,
  DURATIONS,
  type Duration,
  expiryOf,
  locationMessage,
  placeText,
} from "./location/place";
import { toShare, useLocated } from "./location/useLocated";

interface LocationScreenProps {
  contact: Contact;
  onBack: () => void;
  onShare: () => void;
}

/** Shares where the phone is now, once, for a while. */
export function LocationScreen({ contact: opened, onBack, onShare }: LocationScreenProps) {
  // Follows the store, so a change to the contact shows while the screen is open. The one it was
  // opened with is used if the store has none.
  const contact = useContacts((s) => s.get(opened.orvelId)) ?? opened;
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const [duration, setDuration] = useState<Duration>("1h");
  // An object rather than a boolean, so that each press of the switch is a change. After a rough
  // reading the switch shows off while `isExact` in here is still true; pressing it sets true
  // again, which React would ignore for a boolean, and no new reading would be asked for.
  const [choice, setChoice] = useState({ isExact: true });
  const { located, isDenied } = useLocated(choice);
  // A rough reading overrules the choice: with `isExact: true` and `isRough` set this is false.
  // The switch and the message both use this value, so they can't disagree.
  const isExact = choice.isExact && !located?.isRough;
  const [isSending, setSending] = useState(false);
  const mounted = useMounted();

  const share = async () => {
    // Read at the moment of the press, as nothing on the screen depends on it.
    const { identity } = useIdentity.getState();
    if (!identity || !located) return;
    // Comes before `setSending`, so leaving here needs no clearing up.
    if (zeroTrustBlocks(contact.orvelId)) return themedAlert(translate("chat.zeroTrustBlock"));
    const tell = alertAfterWait();
    setSending(true);
    try {
      // The fields are worked out in this order. `Date.now()` is read after the wait for
      // `toShare`, so a slow name lookup takes nothing off the time the message is valid.
      await sendText({
        identity,
        contact,
        text: locationMessage(await toShare(located, isExact), isExact, duration, translate),
        type: "location",
        expiresAt: expiryOf(duration, Date.now()),
      });
      tell(translate("location.sharedSuccess"), translate("location.sharedSuccessDesc"));
      // By now the message has been sent. If the user has left the screen in the meantime the
      // alert still tells them, but `onShare` must not act on a screen that is gone.
      if (mounted.current) onShare();
    } catch (error) {
      tell(translate("location.sendErrorTitle"), reasonOf(error));
    } finally {
      // Also reached after a failure, so the button can be pressed again.
      setSending(false);
    }
  };

  // Shown only for a simulated position. A false `isDenied` is filtered out: a refusal gives two
  // lines, another failure just the second.
  const warning = [
    isDenied && translate("location.permissionDenied"),
    translate("location.permissionError"),
  ];
  // `placeText` gets `false` whatever the switch says, so the screen names the approximate area
  // even when the exact place is about to be shared. The exact lookup is left to `share`.
  return (
    <Page t={t} title={translate("location.title")} onBack={onBack}>
      <View style={[styles.map, { backgroundColor: t.surface2, borderColor: t.border }]}>
        {located ? (
          <Icon name="MapPin" size={44} color={t.accent} />
        ) : (
          <ActivityIndicator size="large" color={t.accent} />
        )}
      </View>
      {located ? (
        <AppText t={t} kind="label" color={t.text} style={styles.centred}>
          {placeText(located, false, translate)}
        </AppText>
      ) : null}
      <AppText t={t} kind="secondary" style={styles.centred}>
        {translate("location.shareDesc", { name: contact.name })}
      </AppText>
      <AppText t={t} kind="caption" style={styles.centred}>
        {translate("location.nameService")}
      </AppText>
      {located?.isSimulated ? (
        <AppText t={t} role="alert" color={t.danger} style={styles.centred}>
          {`⚠\uFE0F ${warning.filter(Boolean).join("\n")}`}
        </AppText>
      ) : null}
      <PageSections>
        <Section t={t} label={translate("location.duration")}>
          <View role="radiogroup" aria-label={translate("location.duration")}>
            {DURATIONS.map((one) => {
              const [label, description] = DURATION_KEYS[one];
              return (
                <RadioRow
                  key={one}
                  t={t}
                  noBorder
                  label={translate(label)}
                  sub={translate(description)}
                  isSelected={one === duration}
                  onPress={() => setDuration(one)}
                />
              );
            })}
          </View>
        </Section>
        <Section t={t} label={translate("location.precision")}>
          <Toggle
            t={t}
            noBorder
            label={translate("location.precision")}
            sub={translate(located?.isRough ? "location.onlyRough" : "location.precisionSub")}
            value={isExact}
            onChange={(value) => setChoice({ isExact: value })}
          />
        </Section>
      </PageSections>
      <PrimaryButton
        t={t}
        label={translate(isSending ? "common.loading" : "location.share")}
        disabled={isSending || !located}
        onPress={() => void share()}
      />
    </Page>
  );
}

/**
 * `map` holds a pin or a spinner, not a real map. Its fixed height keeps the text below in place
 * when one replaces the other.
 */
const styles = StyleSheet.create({
  map: {
    height: 140,
    borderRadius: 16,
    borderWidth: 1,
    alignItems: "center",
    justifyContent: "center",
  },
  centred: { textAlign: "center" },
});
