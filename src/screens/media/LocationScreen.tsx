import { useState } from "react";
import { useTranslation } from "react-i18next";
import { ActivityIndicator, Pressable, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Icon } from "@/components/Icon";
import { Page } from "@/components/Page";
import { PrimaryButton } from "@/components/PrimaryButton";
import { Section } from "@/components/Section";
import { Toggle } from "@/components/Toggle";
import { themedAlert } from "@/components/themedAlert";
import { sendMessage } from "@/socket/send";
import { zeroTrustBlocks } from "@/store/contacts";
import { useIdentity } from "@/store/identity";
import { useTheme } from "@/theme";
import type { Contact } from "@/types/contact";
import { fromB64 } from "@/utils/encoding";
import { messageOf } from "@/utils/messageOf";
import {
  DURATION_KEYS,
  DURATIONS,
  type Duration,
  expiryOf,
  locationMessage,
  placeText,
} from "./location/place";
import { useLocated } from "./location/useLocated";

interface LocationScreenProps {
  contact: Contact;
  onBack: () => void;
  onShare: () => void;
}

/** Shares where the phone is now, once, for a while. */
export function LocationScreen({ contact, onBack, onShare }: LocationScreenProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { located, isDenied } = useLocated();
  const [duration, setDuration] = useState<Duration>("1h");
  const [isExact, setExact] = useState(true);
  const [isSending, setSending] = useState(false);

  const share = async () => {
    const { identity } = useIdentity.getState();
    if (!identity || !located) return;
    if (zeroTrustBlocks(contact.orvelId)) return themedAlert(translate("chat.zeroTrustBlock"));
    setSending(true);
    try {
      await sendMessage({
        identity,
        recipientOrvelId: contact.orvelId,
        recipientPublicKey: fromB64(contact.publicKeyB64),
        plaintext: locationMessage(located, isExact, duration, translate),
        type: "location",
        expiresAt: expiryOf(duration, Date.now()),
      });
      themedAlert(translate("location.sharedSuccess"), translate("location.sharedSuccessDesc"));
      onShare();
    } catch (error) {
      themedAlert(translate("location.sendErrorTitle"), messageOf(error));
    } finally {
      setSending(false);
    }
  };

  const warning = [
    "⚠\uFE0F",
    isDenied && translate("location.permissionDenied"),
    translate("location.permissionError"),
  ];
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
          {placeText(located, isExact, translate).toUpperCase()}
        </AppText>
      ) : null}
      <AppText t={t} kind="secondary" style={styles.centred}>
        {translate("location.shareDesc", { name: contact.name })}
      </AppText>
      {located?.isSimulated ? (
        <AppText t={t} role="alert" color={t.danger} style={styles.centred}>
          {warning.filter(Boolean).join(" ")}
        </AppText>
      ) : null}
      <Section t={t} label={translate("location.duration").toUpperCase()}>
        {DURATIONS.map((one) => (
          <DurationRow
            key={one}
            duration={one}
            isChosen={one === duration}
            onChoose={() => setDuration(one)}
          />
        ))}
      </Section>
      <Section t={t} label={translate("location.precision").toUpperCase()}>
        <Toggle
          t={t}
          noBorder
          label={translate("location.precision")}
          sub={translate("location.precisionSub")}
          value={isExact}
          onChange={setExact}
        />
      </Section>
      <PrimaryButton
        t={t}
        label={translate(isSending ? "common.loading" : "location.share")}
        disabled={isSending || !located}
        onPress={() => void share()}
      />
    </Page>
  );
}

interface DurationRowProps {
  duration: Duration;
  isChosen: boolean;
  onChoose: () => void;
}

function DurationRow({ duration, isChosen, onChoose }: DurationRowProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const [label, description] = DURATION_KEYS[duration];
  return (
    <Pressable role="radio" aria-checked={isChosen} onPress={onChoose} style={styles.row}>
      <View style={[styles.radio, { borderColor: isChosen ? t.accent : t.borderStrong }]}>
        {isChosen ? <View style={[styles.dot, { backgroundColor: t.accent }]} /> : null}
      </View>
      <View style={styles.texts}>
        <AppText t={t} kind={isChosen ? "strong" : "body"}>
          {translate(label)}
        </AppText>
        <AppText t={t} kind="secondary">
          {translate(description)}
        </AppText>
      </View>
    </Pressable>
  );
}

const styles = StyleSheet.create({
  map: {
    height: 140,
    borderRadius: 16,
    borderWidth: 1,
    alignItems: "center",
    justifyContent: "center",
  },
  centred: { textAlign: "center" },
  row: {
    flexDirection: "row",
    alignItems: "center",
    gap: 14,
    minHeight: 60,
    paddingHorizontal: 16,
    paddingVertical: 8,
  },
  radio: {
    width: 22,
    height: 22,
    borderRadius: 11,
    borderWidth: 2,
    alignItems: "center",
    justifyContent: "center",
  },
  dot: { width: 10, height: 10, borderRadius: 5 },
  texts: { flex: 1 },
});
