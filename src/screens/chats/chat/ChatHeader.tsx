/*
 * Fills ChatBar for a chat with one contact: its name as a heading, two call buttons, the avatar
 * and a line of state. The contact and the search come in as props, while typing is read from its
 * own store. CallButtons starts calls by the contact's ID, and State picks one of three things to
 * show under the name, with typing first.
 */
import { useTranslation } from "react-i18next";
import { StyleSheet, useWindowDimensions, View } from "react-native";
import { AppText } from "@/components/AppText";
import { ContactAvatar } from "@/components/ContactAvatar";
import { Icon } from "@/components/Icon";
import { IconButton } from "@/components/IconButton";
import { ORVEL_ID_RE } from "@/net/relay";
import { WEBRTC_AVAILABLE } from "@/runtime/capabilities";
import { placeCall } from "@/screens/calls/placeCall";
import { useTyping } from "@/store/typing";
import { FONTS, type ThemePalette, useTheme } from "@/theme";
import type { Contact } from "@/types/contact";
import { ChatBar } from "./ChatBar";
import type { ChatSearch } from "./useChatSearch";

interface ChatHeaderProps {
  contact: Contact;
  search: ChatSearch;
  onBack: () => void;
  onContactDetail: () => void;
}

/**
 * A name that itself has the form of an ID is set in the monospaced font at a smaller size. Other
 * names keep the usual heading style.
 */
export function ChatHeader({ contact, search, onBack, onContactDetail }: ChatHeaderProps) {
  const { t } = useTheme();
  return (
    <ChatBar
      search={search}
      onBack={onBack}
      onTitle={onContactDetail}
      buttons={<CallButtons t={t} contactId={contact.orvelId} />}
      avatar={<ContactAvatar t={t} size={38} contact={contact} />}
      name={
        <AppText
          t={t}
          kind="strong"
          role="heading"
          aria-live="polite"
          numberOfLines={1}
          style={ORVEL_ID_RE.test(contact.name) && styles.id}
        >
          {contact.name}
        </AppText>
      }
      about={<State t={t} contact={contact} />}
    />
  );
}

/**
 * Without WebRTC the pair is dimmed by opacity alone. The buttons are not disabled, so a press
 * still reaches placeCall, whose promise is not awaited.
 */
function CallButtons({ t, contactId }: { t: ThemePalette; contactId: string }) {
  const { t: translate } = useTranslation();
  return (
    <View style={[styles.calls, !WEBRTC_AVAILABLE && styles.dimmed]}>
      <IconButton
        t={t}
        icon="Phone"
        label={translate("chat.voiceCall")}
        onPress={() => void placeCall(contactId, "audio")}
      />
      <IconButton
        t={t}
        icon="Video"
        label={translate("chat.videoCall")}
        onPress={() => void placeCall(contactId, "video")}
      />
    </View>
  );
}

/** On narrower ones the state takes one line only if it is small, and has no lock beside it. */
const ROOMY_WIDTH = 384;

/** Under the name: typing, what the contact says of itself, or whether it is verified. */
function State({ t, contact }: { t: ThemePalette; contact: Contact }) {
  const { t: translate } = useTranslation();
  // A width of 383 is narrow, 384 is not.
  const isNarrow = useWindowDimensions().width < ROOMY_WIDTH;
  // Selects this contact's entry alone, so typing in another chat doesn't render this line again.
  // A missing entry counts as not typing.
  const isTyping = useTyping((s) => s.typing[contact.orvelId] ?? false);
  const { status, verified } = contact;
  // Typing goes before the status and the lock, and replaces both. The hooks stand above this
  // return so that their order stays the same on each render.
  if (isTyping) {
    return (
      <AppText t={t} kind="caption" color={t.accent} style={styles.typing}>
        {translate("home.typing")}
      </AppText>
    );
  }
  // Tells verified from not verified by colour. With a status the words are dim and a lock after
  // them carries this ink, on narrow screens too. Without one the sentence itself has the ink,
  // with a lock before it on roomy screens; on narrow ones the lock goes, the letters shrink to
  // 11, and two lines are allowed.
  const ink = verified ? t.accent : t.warn;
  return (
    <View style={styles.state}>
      {status || isNarrow ? null : <Icon name="Lock" size={11} color={ink} />}
      <AppText
        t={t}
        kind="caption"
        color={status ? t.textDim : ink}
        numberOfLines={status ? 1 : 2}
        style={[styles.stateText, isNarrow && !status && styles.smallText]}
      >
        {status
          ? `"${status}"` // or it could pass for what the app says in its place
          : translate(verified ? "chat.e2eVerified" : "chat.e2eNotVerified")}
      </AppText>
      {status ? <Icon name="Lock" size={11} color={ink} /> : null}
    </View>
  );
}

const styles = StyleSheet.create({
  calls: { flexDirection: "row" },
  dimmed: { opacity: 0.4 },
  id: { fontFamily: FONTS.monoMedium, fontSize: 15 },
  typing: { fontStyle: "italic" },
  state: { flexDirection: "row", alignItems: "center", gap: 5 },
  stateText: { flexShrink: 1 },
  smallText: { fontSize: 11 },
});
