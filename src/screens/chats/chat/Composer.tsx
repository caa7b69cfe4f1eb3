/*
 * Writes and sends what goes into a conversation, with a contact or a group: text now, text later,
 * GIFs and voice notes. The words live in useDraft, and sending reads them through draft.current()
 * at the moment of the press. One state variable says which panel is open, so the GIF picker,
 * recorder and schedule picker exclude one another. A text sent now leaves the field first and is
 * given back on failure, while a scheduled one stays until it is stored.
 */
import { type ReactNode, useEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { Keyboard, StyleSheet, type TextInputInstance, View } from "react-native";
import { IconButton } from "@/components/IconButton";
import { SendButton } from "@/components/SendButton";
import { TextField } from "@/components/TextField";
import { alertAfterWait, themedAlert } from "@/components/themedAlert";
import { useFieldHint } from "@/components/useFieldHint";
import { reasonOf } from "@/i18n/reasonOf";
import { GifButton } from "@/screens/media/GifButton";
import { GifPicker } from "@/screens/media/GifPicker";
import { refusedByZeroTrust, sendAndTell } from "@/screens/media/sendAndTell";
import { sendGif, useGifFetches } from "@/socket/sendGif";
import { typedText } from "@/socket/typedText";
import { SoundFX } from "@/sound/soundFX";
import { useConnection } from "@/store/connection";
import { useIdentity } from "@/store/identity";
import { useMessages } from "@/store/messages";
import { useScheduledMessages } from "@/store/scheduledMessages";
import { useTheme } from "@/theme";
import type { Message } from "@/types/message";
import { SchedulePicker } from "../schedule/SchedulePicker";
import { type Conversation, sendToConversation } from "./conversation";
import { ReplyStrip } from "./ReplyStrip";
import { ScheduledStrip } from "./ScheduledStrip";
import { type Change, useDraft } from "./useDraft";
import { VoiceNote } from "./VoiceNote";

interface ComposerProps {
  conversation: Conversation;
  replyTo: Message | null;
  /**
   * Also called as a text is sent, before its outcome is known.
   */
  onReplyEnd: () => void;
  onSent: () => void;
  onAttach: () => void;
  /** Whether the field has the focus. */
  onWriting?: (isWriting: boolean) => void;
  /** Groups have no timer. */
  onEphemeral?: () => void;
  /** What a long press on the send button does with a text to a group. */
  onSchedulePost?: (text: string) => void;
  /** Over the field, such as names that fit what is being written. */
  suggest?: (text: string, onChange: (change: Change) => void) => ReactNode;
}

const MENU_CLOSES_MS = 100;

export function Composer(props: ComposerProps) {
  const { conversation, replyTo, onReplyEnd, onSent, onAttach, onEphemeral, onWriting } = props;
  const { chatId } = conversation;
  // Null for a group, which changes the hint and rules out the schedule picker.
  const contact = conversation.kind === "contact" ? conversation.contact : null;
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const online = useConnection((s) => s.online);
  const isTimed = useMessages((s) => (s.ephemeralTimers[chatId] ?? 0) > 0);
  const isFetchingGif = useGifFetches((counts) => (counts[chatId] ?? 0) > 0);
  const field = useRef<TextInputInstance>(null);
  const draft = useDraft(chatId);
  const hasText = draft.text.trim() !== "";
  // Both are needed: a timer above zero, and a caller that can open its settings. The field's mark
  // goes by isTimed alone.
  const hasTimer = isTimed && onEphemeral !== undefined;
  // The number matches the buttons beside an empty field, which is when a hint can be seen:
  // attach, GIF, microphone and send make 4, the timer a fifth.
  const hint = useFieldHint(
    translate(
      !contact
        ? "groupChat.messagePlaceholder"
        : online
          ? "chat.messagePlaceholder"
          : "chat.messageOfflinePlaceholder",
    ),
    hasTimer ? 5 : 4,
  );
  const [open, setOpen] = useState<"gifs" | "recorder" | "schedule" | null>(null);
  const close = () => setOpen(null);
  // The effect depends on the ID and not the message object, so a new object for the same message,
  // say after a reaction, doesn't pull the focus back.
  const answeredId = replyTo?.id;
  useEffect(() => {
    if (!answeredId) return;
    // The menu's window goes first. Once its keyboard was closed, a field has to be left to open it again.
    const timer = setTimeout(() => {
      if (!Keyboard.isVisible()) field.current?.blur();
      field.current?.focus();
    }, MENU_CLOSES_MS);
    // Another reply chosen within the 100 ms, or leaving the chat, cancels the pending focus.
    return () => clearTimeout(timer);
  }, [answeredId]);

  // Clears the field at once and puts the text back if sending fails. The reply is still known
  // after onReplyEnd, because replyTo here is the value from the render that made this function.
  const send = async () => {
    const { identity } = useIdentity.getState();
    const written = draft.current().trim();
    // These checks come before anything is cleared, so a text that can't go stays in the field.
    if (!identity || !written || refusedByZeroTrust(chatId)) return;
    field.current?.focus();
    // Empties the draft and returns the way to undo it, which the catch below calls with the
    // trimmed text.
    const giveBack = draft.clear();
    const tell = alertAfterWait();
    onReplyEnd();
    onSent();
    try {
      await sendToConversation(identity, conversation, {
        text: typedText(written),
        replyToId: replyTo?.id,
        // The emptied draft is saved only when the message is reported stored, not right at the
        // clearing.
        onStored: () => void draft.save(),
      });
      void SoundFX.msgSent();
    } catch (error) {
      giveBack(written);
      tell(translate("chat.sendError"), reasonOf(error));
    }
  };

  // For contacts only; a group's text goes through onSchedulePost. The field isn't cleared until
  // scheduling has succeeded, so on failure the text is still there and needs no giving back.
  const sendLater = async (sendAt: number) => {
    const { identity } = useIdentity.getState();
    const plaintext = draft.current().trim();
    if (!identity || !contact || !plaintext || refusedByZeroTrust(chatId)) return;
    const recipient = {
      recipientOrvelId: chatId,
      recipientPublicKeyB64: contact.publicKeyB64,
    };
    // Taken before the wait, next to the reading of the text, and called after it.
    const clear = draft.clearOnceSent();
    try {
      const { scheduleMessage } = useScheduledMessages.getState();
      await scheduleMessage({
        identity,
        ...recipient,
        plaintext: typedText(plaintext),
        sendAt,
      });
      await clear();
    } catch (error) {
      themedAlert(translate("chat.scheduleError"), reasonOf(error));
    }
  };

  const { onSchedulePost } = props;
  // Three cases for a long press: a contact opens the picker, a group with onSchedulePost gets the
  // trimmed text, and a group without it leaves this undefined, so the send button has no hold
  // action.
  const schedule = contact
    ? () => setOpen("schedule")
    : onSchedulePost && (() => onSchedulePost(draft.current().trim()));

  // Sends the GIF straight away, without touching the draft. It carries no replyToId, so a reply
  // in progress stays open for the text.
  const selectGif = (url: string) => {
    const { identity } = useIdentity.getState();
    if (!identity || refusedByZeroTrust(chatId)) return;
    close();
    onSent();
    void sendAndTell(() => sendGif({ identity, chatId, url }), { isQuiet: true });
  };

  return (
    <View>
      <ScheduledStrip t={t} chatId={chatId} />
      {props.suggest?.(draft.text, (change) => {
        // A suggestion is a function of the text, applied to what the draft holds now. Letters
        // typed since the last render aren't lost.
        draft.write(change(draft.current()));
        field.current?.focus();
      })}
      {replyTo ? <ReplyStrip t={t} message={replyTo} onClose={onReplyEnd} /> : null}
      <View style={styles.line}>
        <IconButton t={t} icon="Plus" label={translate("chat.attach")} onPress={onAttach} />
        {hasText ? null : (
          <>
            <GifButton
              t={t}
              label={translate("chat.openGifs")}
              isOpen={open === "gifs"}
              isFetching={isFetchingGif}
              onPress={() => {
                // The keyboard goes before the picker comes, so the two don't compete for the same
                // room. A second press closes the picker.
                Keyboard.dismiss();
                setOpen(open === "gifs" ? null : "gifs");
              }}
            />
            <IconButton
              t={t}
              icon="Mic"
              label={translate("chat.voiceNote")}
              onPress={() => setOpen("recorder")}
            />
          </>
        )}
        <TextField
          t={t}
          ref={field}
          multiline
          marked={isTimed}
          enterKeyHint="send"
          aria-label={translate("chat.fieldA11y")}
          placeholder={hint}
          {...draft.field}
          onFocus={() => {
            // This handler replaces the one spread in from draft.field above, so it has to call it
            // itself. Focusing also closes an open panel, as the keyboard takes its place.
            draft.field.onFocus();
            close();
            onWriting?.(true);
          }}
          onBlur={() => onWriting?.(false)}
          onSubmit={() => void send()}
          style={styles.field}
        />
        {hasTimer ? (
          <IconButton
            t={t}
            icon="Timer"
            label={translate("chat.timerA11y")}
            color={t.accent}
            onPress={onEphemeral}
          />
        ) : null}
        <SendButton
          t={t}
          label={translate(
            props.onSchedulePost ? "groupChat.sendOrSchedule" : "chat.sendAccessibilityLabel",
          )}
          canSend={() => draft.current().trim() !== ""}
          isOffline={!online}
          onSend={() => void send()}
          hold={schedule && { label: translate("chat.schedule"), open: schedule }}
        />
      </View>
      <GifPicker
        visible={open === "gifs"}
        onClose={close}
        onSelectGif={selectGif}
        onSelectSticker={(token) => {
          // Unlike a GIF, a sticker isn't sent here: its token goes into the draft and leaves with
          // the text.
          close();
          draft.insert(token);
        }}
      />
      <VoiceNote chatId={chatId} visible={open === "recorder"} onClose={close} onSent={onSent} />
      <SchedulePicker
        visible={open === "schedule"}
        onClose={close}
        onConfirm={(sendAt) => void sendLater(sendAt)}
      />
    </View>
  );
}

/**
 * Aligning to the end keeps the buttons at the bottom line while the field grows upwards.
 */
const styles = StyleSheet.create({
  line: {
    flexDirection: "row",
    alignItems: "flex-end",
    paddingLeft: 2, // the icon has room of its own
    paddingRight: 8,
    paddingTop: 8,
  },
  field: { flex: 1, marginRight: 6 },
});
