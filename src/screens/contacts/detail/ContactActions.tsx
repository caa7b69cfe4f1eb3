/*
 * Shows four buttons for a contact: message, voice call, video call and mute. The first three only
 * call back to the page, while muting is written to the contacts store from here. On a muted
 * contact the mute button unmutes at once; otherwise it first asks for how long. Each button
 * measures the screen itself to choose between a single row and two by two.
 */
import { useTranslation } from "react-i18next";
import { Pressable, StyleSheet, useWindowDimensions, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Icon } from "@/components/Icon";
import type { IconName } from "@/components/icons";
import { themedAlert } from "@/components/themedAlert";
import { isContactMutedNow } from "@/notifications/muteRules";
import { useContacts } from "@/store/contacts";
import { useTheme } from "@/theme";
import type { Contact } from "@/types/contact";
import { HOUR_MS } from "@/utils/durations";

interface ContactActionsProps {
  contact: Contact;
  onChat: () => void;
  onCall: (media: "audio" | "video") => void;
}

/** What people come to this page for most. */
export function ContactActions({ contact, onChat, onCall }: ContactActionsProps) {
  const { t: translate } = useTranslation();
  // A mute can have an end, so whether it holds is worked out against the clock on each render.
  const isMuted = isContactMutedNow(contact, Date.now());
  // `until` is a time in epoch milliseconds, 0 for a mute without an end, and is left out when
  // unmuting. The button's look follows `contact`, so it changes when an updated contact is passed
  // in, not with the press itself.
  const mute = (muted: boolean, until?: number) =>
    void useContacts
      .getState()
      .muteContact(contact.orvelId, muted, until)
      .catch(() => {});
  const askForHowLong = () =>
    themedAlert(translate("contactDetail.muteTitle"), translate("contactDetail.muteTimeQuestion"), [
      {
        text: translate("contactDetail.mute1h"),
        // Counted from the press, not from when the question opened: pressed at 14:20, it gives
        // 15:20.
        onPress: () => mute(true, Date.now() + HOUR_MS),
      },
      {
        text: translate("contactDetail.mute8h"),
        onPress: () => mute(true, Date.now() + 8 * HOUR_MS),
      },
      { text: translate("contactDetail.muteAlways"), onPress: () => mute(true, 0) },
      { text: translate("common.cancel"), style: "cancel" },
    ]);
  return (
    <View style={styles.actions}>
      <ContactAction icon="Chat" label={translate("contactDetail.sendMessage")} onPress={onChat} />
      <ContactAction
        icon="Phone"
        label={translate("call.inCall")}
        onPress={() => onCall("audio")}
      />
      <ContactAction icon="Video" label={translate("call.video")} onPress={() => onCall("video")} />
      <ContactAction
        icon={isMuted ? "BellOff" : "Bell"}
        label={translate(isMuted ? "contactDetail.unmute" : "contactDetail.mute")}
        isActive={isMuted}
        onPress={() => (isMuted ? mute(false) : askForHowLong())}
      />
    </View>
  );
}

interface ContactActionProps {
  icon: IconName;
  label: string;
  isActive?: boolean;
  onPress: () => void;
}

/** How wide a screen is, measured in letters of the usual size, on which the longest word has room. */
const FOUR_FIT_FROM_PX = 330;

function ContactAction({ icon, label, isActive = false, onPress }: ContactActionProps) {
  const { t } = useTheme();
  const { width, fontScale } = useWindowDimensions();
  // Dividing by the font scale measures the width in text of normal size. A screen 390 wide gives
  // 390 at scale 1, and four buttons share a row; at scale 1.3 it gives 300, which is below 330,
  // and they go two by two.
  const isLarge = width / fontScale < FOUR_FIT_FROM_PX;
  // Comes before the pressed style in the list below, so a press changes the background of an
  // active button too, while its border keeps the warning colour.
  const look = isActive
    ? { borderColor: t.warn, backgroundColor: `${t.warn}1a` }
    : { borderColor: t.border, backgroundColor: t.surface };
  return (
    <Pressable
      role="button"
      aria-label={label}
      onPress={onPress}
      style={({ pressed }) => [
        styles.action,
        isLarge && styles.half,
        { borderRadius: t.radius },
        look,
        pressed && { backgroundColor: t.surface2 },
      ]}
    >
      <Icon name={icon} color={isActive ? t.warn : t.accent} />
      <AppText t={t} kind="label" color={isActive ? t.warn : t.text} style={styles.label}>
        {label}
      </AppText>
    </Pressable>
  );
}

/**
 * With `half`, two buttons take 90 % of the row and leave room for the gap, while a third would
 * need 135 % and wraps. They then grow to fill their row.
 */
const styles = StyleSheet.create({
  actions: { flexDirection: "row", flexWrap: "wrap", gap: 8 },
  action: {
    flex: 1,
    alignItems: "center",
    justifyContent: "center",
    gap: 6,
    minHeight: 72,
    paddingHorizontal: 4,
    paddingVertical: 12,
    borderWidth: 1,
  },
  half: { flexBasis: "45%" },
  label: { textAlign: "center", letterSpacing: 0.3 },
});
