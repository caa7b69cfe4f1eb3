/*
 * Stacks the notices between a chat's header and its messages: search results, lost connection, a
 * changed key or a reminder to verify, and the pinned message. Each strip decides for itself
 * whether to render, returning null when it has nothing to say, while ChatStrips chooses between
 * the key warning and the reminder. Connection and pinned message come from stores; search, key
 * and contact come as props. The strips share one scroll area of limited height, and the
 * encryption pill stands below it.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { ActivityIndicator, Pressable, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { useClosing } from "@/components/closings";
import { Icon } from "@/components/Icon";
import { IconButton } from "@/components/IconButton";
import { ScrollView } from "@/components/lists";
import { Told } from "@/components/Told";
import { themedAlert } from "@/components/themedAlert";
import { useLargeText } from "@/components/useLargeText";
import { keyMatchesOrvelId } from "@/crypto/orvelId";
import { getSocket } from "@/socket/client";
import { useConnection } from "@/store/connection";
import { useContacts } from "@/store/contacts";
import { useMessages } from "@/store/messages";
import { type ThemePalette, useTheme } from "@/theme";
import type { Contact } from "@/types/contact";
import type { Message } from "@/types/message";
import { messageLine } from "../list/previewLine";
import type { ChatSearch } from "./useChatSearch";

interface ChatStripsProps {
  contact: Contact;
  /**
   * A key that differs from the one held for the contact, or null when there is none to decide on.
   * Set, it shows the warning in place of the reminder.
   */
  changedKey: string | null;
  search: ChatSearch;
  /** A keyboard, or a long question, leaves room for little else. */
  isBrief: boolean;
  /**
   * Without it, verifying leads to onContactDetail.
   */
  onVerify?: () => void;
  onContactDetail: () => void;
  onShowMessage: (message: Message) => void;
}

/** What the user has to know of this chat, between its header and its messages. */
export function ChatStrips(props: ChatStripsProps) {
  const { contact, changedKey, search, isBrief, onShowMessage } = props;
  const { t } = useTheme();
  const isLarge = useLargeText();
  const onVerify = props.onVerify ?? props.onContactDetail;
  // The pill is outside the ScrollView, so it neither scrolls nor counts towards the height limit.
  // It is left out when the room is brief and the letters are large, both at once; either alone
  // keeps it. Brevity goes to VerifyReminder as a prop instead of unmounting it, so its put-off
  // state outlives an opened keyboard.
  return (
    <>
      <ScrollView style={styles.strips} alwaysBounceVertical={false}>
        <SearchResults t={t} search={search} />
        <Offline t={t} />
        {changedKey ? (
          <KeyChange t={t} contact={contact} changedKey={changedKey} onVerify={onVerify} />
        ) : (
          <VerifyReminder t={t} contact={contact} isHidden={isBrief} onVerify={onVerify} />
        )}
        <Pinned t={t} chatId={contact.orvelId} onShow={onShowMessage} />
      </ScrollView>
      {isBrief && isLarge ? null : <Encrypted t={t} />}
    </>
  );
}

/**
 * Goes through three states: a spinner while searching, nothing while matches is null, and
 * otherwise a place among the matches or a word that there are none. An empty list is thus a
 * finished search, unlike null.
 */
export function SearchResults({ t, search }: { t: ThemePalette; search: ChatSearch }) {
  const { t: translate } = useTranslation();
  // current counts from zero and is shown plus one. Of 3 matches, current 0 reads as place 1 with
  // the up button disabled, and current 2 as place 3 with the down button disabled, so move isn't
  // called past either end. With no matches a current of 0 disables both, since 0 >= -1.
  const { matches, isSearching, current, move } = search;
  if (isSearching) {
    return (
      <View role="status" style={[styles.line, { backgroundColor: t.surface }]}>
        <ActivityIndicator size="small" color={t.accent} />
        <AppText t={t} kind="secondary">
          {translate("chat.searching")}
        </AppText>
      </View>
    );
  }
  if (!matches) return null;
  return (
    <View role="status" style={[styles.line, { backgroundColor: t.surface }]}>
      <AppText t={t} kind="secondary" style={styles.grow}>
        {matches.length > 0
          ? translate("chat.resultPlace", { place: current + 1, total: matches.length })
          : translate("chat.noResults")}
      </AppText>
      <IconButton
        t={t}
        icon="ChevronUp"
        label={translate("chat.searchPrev")}
        disabled={current <= 0}
        onPress={() => move(-1)}
      />
      <IconButton
        t={t}
        icon="ChevronDown"
        label={translate("chat.searchNext")}
        disabled={current >= matches.length - 1}
        onPress={() => move(1)}
      />
    </View>
  );
}

export function Offline({ t }: { t: ThemePalette }) {
  const { t: translate } = useTranslation();
  const online = useConnection((s) => s.online);
  const isLarge = useLargeText();
  if (online) return null;
  // The socket is looked up at the press, not at render, because it can be absent or replaced by
  // then. One that is already connected is left alone.
  const retry = () => {
    const socket = getSocket();
    if (socket && !socket.connected) socket.connect();
  };
  return (
    <View
      testID="offline-banner"
      style={[styles.line, isLarge && styles.lines, { backgroundColor: t.warn }]}
    >
      <AppText t={t} kind="label" color="#1c1608" style={isLarge ? styles.asWide : styles.grow}>
        {translate("common.offline")}
      </AppText>
      <Pressable
        role="button"
        aria-label={translate("common.retryConnection")}
        onPress={retry}
        style={styles.button}
      >
        <AppText t={t} kind="label" color="#1c1608">
          {translate("chat.retryBtn")}
        </AppText>
      </Pressable>
    </View>
  );
}

interface KeyChangeProps {
  t: ThemePalette;
  contact: Contact;
  changedKey: string;
  onVerify: () => void;
}

/**
 * Warns that the contact's key is no longer the known one, and offers to verify or, in some cases,
 * to accept it as it is. Under zero trust the colour and words are sterner and accepting isn't
 * offered.
 */
function KeyChange({ t, contact, changedKey, onVerify }: KeyChangeProps) {
  const { t: translate } = useTranslation();
  const { orvelId, zeroTrust } = contact;
  // Also tints the card: the background is this string with 1a added as the alpha, about a tenth.
  // Both theme colours therefore have to be in the #rrggbb form; a short or named colour would
  // give no valid value.
  const ink = zeroTrust ? t.danger : t.warn;
  const trust = () =>
    themedAlert(translate("chat.trustAnyway"), translate("chat.trustAnywayConfirm"), [
      { text: translate("common.cancel"), style: "cancel" },
      {
        text: translate("chat.trust"),
        // Passes on the key this card was rendered with, so the confirmation applies to the key
        // the question was about and not to whichever arrived last.
        onPress: () =>
          void useContacts
            .getState()
            .confirmKeyChange(orvelId, changedKey)
            .catch(() => {}),
      },
    ]);
  // A relay can name any key. One that doesn't fit the contact's ID isn't offered at all.
  const canTrust = !zeroTrust && keyMatchesOrvelId(changedKey, orvelId);
  // Title and text are kept apart for the card and joined into one string for Told, so the two
  // stay in step.
  const title = translate(zeroTrust ? "chat.zeroTrustWarning" : "chat.keyChangedWarning");
  const text = translate(zeroTrust ? "chat.zeroTrustDesc" : "chat.keyChangedDesc");
  return (
    <Told words={`${title}. ${text}`}>
      <View role="alert" style={[styles.card, { borderColor: ink, backgroundColor: `${ink}1a` }]}>
        <AppText t={t} kind="label" color={ink}>
          {`⚠️ ${title}`}
        </AppText>
        <AppText t={t} kind="secondary" color={t.text}>
          {text}
        </AppText>
        <View style={styles.buttons}>
          <StripButton
            t={t}
            label={translate(zeroTrust ? "chat.verifyIdentity" : "chat.reverify")}
            onPress={onVerify}
          />
          {canTrust ? (
            <StripButton t={t} label={translate("chat.trustAnyway")} onPress={trust} />
          ) : null}
        </View>
      </View>
    </Told>
  );
}

interface VerifyReminderProps {
  t: ThemePalette;
  contact: Contact;
  isHidden: boolean;
  onVerify: () => void;
}

/**
 * Suggests verifying a contact that isn't verified yet. Under large letters the explanation is
 * dropped, and title and buttons remain.
 */
function VerifyReminder({ t, contact, isHidden, onVerify }: VerifyReminderProps) {
  const { t: translate } = useTranslation();
  // Lives with the mounted component and is stored nowhere. Being hidden for lack of room keeps
  // it, but opening the chat anew, or a key warning taking this place, starts again from false.
  const [isPutOff, setPutOff] = useState(false);
  const isLarge = useLargeText();
  if (contact.verified || isPutOff || isHidden) return null;
  return (
    <View style={[styles.card, { borderColor: t.border, backgroundColor: t.surface }]}>
      <View style={styles.title}>
        <Icon name="Lock" size={15} color={t.accent} />
        <AppText t={t} kind="strong" style={styles.shrink}>
          {translate("chat.verifyNudgeTitle")}
        </AppText>
      </View>
      {isLarge ? null : (
        <AppText t={t} kind="secondary">
          {translate("chat.verifyNudgeDesc")}
        </AppText>
      )}
      <View style={styles.buttons}>
        <StripButton t={t} label={translate("chat.verifyNudgeAction")} onPress={onVerify} />
        <StripButton
          t={t}
          label={translate("chat.verifyNudgeDismiss")}
          onPress={() => setPutOff(true)}
          isQuiet
        />
      </View>
    </View>
  );
}

interface StripButtonProps {
  t: ThemePalette;
  label: string;
  onPress: () => void;
  /**
   * Dims the label, for the choice that matters less.
   */
  isQuiet?: boolean;
}

const StripButton = ({ t, label, onPress, isQuiet = false }: StripButtonProps) => (
  <Pressable role="button" onPress={onPress} style={styles.button}>
    <AppText t={t} kind="strong" color={isQuiet ? t.textDim : t.accent}>
      {label}
    </AppText>
  </Pressable>
);

interface PinnedProps {
  t: ThemePalette;
  chatId: string;
  onShow: (message: Message) => void;
}

/**
 * Shows one line of the chat's pinned message. Pressing it hands the message to onShow, and the X
 * unpins it.
 */
function Pinned({ t, chatId, onShow }: PinnedProps) {
  const { t: translate } = useTranslation();
  const pinned = useMessages((s) => s.pinnedMsg[chatId]);
  // A message deleted after it was pinned can still be in the store, and must not be shown.
  const isShown = Boolean(pinned && !pinned.deleted);
  // Has to stand before the return below, since a hook can't be skipped when the strip goes away.
  useClosing(isShown);
  // isShown already implies a message, but TypeScript can't conclude that from a Boolean() call.
  // The first test narrows the type for the lines below.
  if (!pinned || !isShown) return null;
  // The store has a toggle and no separate unpin. It works as one here because the message on show
  // is the pinned one.
  const unpin = () => void useMessages.getState().togglePin(chatId, pinned.id);
  return (
    <View style={[styles.line, { backgroundColor: t.surface }]}>
      <Icon name="Pin" size={16} color={t.accent} />
      <Pressable role="button" onPress={() => onShow(pinned)} style={styles.pinned}>
        <AppText t={t} kind="label" color={t.accent}>
          {translate("chat.pinnedMessage")}
        </AppText>
        <AppText t={t} kind="secondary" numberOfLines={1}>
          {messageLine(pinned, translate)}
        </AppText>
      </Pressable>
      <IconButton t={t} icon="X" label={translate("messageActions.unpin")} onPress={unpin} />
    </View>
  );
}

/**
 * Takes no state, so it looks the same in each chat, verified or not.
 */
function Encrypted({ t }: { t: ThemePalette }) {
  const { t: translate } = useTranslation();
  return (
    <View style={[styles.pill, { backgroundColor: t.surface }]}>
      <Icon name="Lock" size={10} color={t.textDim} />
      <AppText t={t} kind="label" style={[styles.small, styles.shrink]}>
        {translate("chat.encryptedToday")}
      </AppText>
    </View>
  );
}

/**
 * The negative left margin of buttons cancels the 12 of horizontal padding in button. Labels line
 * up with the card's text while the area to press stays wider than the words, so the two numbers
 * have to change together.
 */
const styles = StyleSheet.create({
  /** Large letters would leave the messages, and the answer to a request, no room. */
  strips: { flexGrow: 0, maxHeight: "45%" },
  line: {
    flexDirection: "row",
    alignItems: "center",
    gap: 10,
    minHeight: 48,
    paddingLeft: 16,
    paddingRight: 4,
  },
  /** The button stands below words that need the whole width. */
  lines: { flexWrap: "wrap", justifyContent: "flex-end", paddingTop: 4 },
  asWide: { flexGrow: 1, maxWidth: "100%" },
  grow: { flex: 1 },
  shrink: { flexShrink: 1 },
  button: { minHeight: 44, justifyContent: "center", paddingHorizontal: 12 },
  card: {
    gap: 6,
    marginHorizontal: 12,
    marginTop: 10,
    paddingHorizontal: 14,
    paddingTop: 12,
    borderWidth: 1,
    borderRadius: 14,
  },
  title: { flexDirection: "row", alignItems: "center", gap: 8 },
  buttons: { flexDirection: "row", flexWrap: "wrap", marginLeft: -12 },
  pinned: { flex: 1, paddingVertical: 6 },
  pill: {
    flexDirection: "row",
    alignSelf: "center",
    alignItems: "center",
    gap: 6,
    marginVertical: 8,
    paddingHorizontal: 12,
    paddingVertical: 4,
    borderRadius: 12,
  },
  small: { fontSize: 10 },
});
