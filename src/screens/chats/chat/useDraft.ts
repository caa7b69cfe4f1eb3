import { useEffect, useRef } from "react";
import { useTranslation } from "react-i18next";
import type { TextInputSelectionChangeEvent } from "react-native";
import { putInFront } from "@/components/lateField";
import { themedAlert } from "@/components/themedAlert";
import { useWriting } from "@/components/useWriting";
import { perProfile } from "@/db/local";
import { appState } from "@/platform/appState";
import { emitTyping } from "@/socket/controlMessages";
import { MAX_TEXT_BYTES } from "@/socket/typedText";
import { useConnection } from "@/store/connection";
import { useMessages } from "@/store/messages";
import { usePreferences } from "@/store/preferences";
import { rememberShownData } from "@/store/shownData";

const SAVE_DELAY_MS = 800;
const TYPING_STOP_MS = 3_000;

/** Of what was written last, which may not be drawn yet. */
export type Change = (text: string) => string;

interface OpenField {
  chatId: string;
  /** False: it shows what is stored. */
  isBegun: () => boolean;
  apply: (change: Change) => void;
}

const openFields = perProfile(() => new Set<OpenField>());
/** By chat: what is on its way and still stands in the field, in front of what is written there. */
const leaving = perProfile(() => new Map<string, string>());

/** As it is where something else stands in front by now, such as an unsent text that came back. */
const withoutFront = (text: string, front: string): string => {
  const own = text.trimStart();
  return own.startsWith(front) ? own.slice(front.length).trimStart() : text;
};

/** Wherever the text is by now: its page may have gone, and come back. Ends when it shows. */
async function changeDraft(chatId: string, change: Change): Promise<void> {
  const open = [...openFields()].filter((one) => one.chatId === chatId);
  const begun = open.filter((one) => one.isBegun());
  // One that shows what is stored takes it at once as well: letters may come while it is being stored.
  for (const { apply } of begun.length > 0 ? begun : open) apply(change);
  if (open.length > 0) return;
  const { drafts, saveDraft } = useMessages.getState();
  await saveDraft(chatId, change(drafts[chatId] ?? "")).catch(() => {});
}

const mayTellTyping = (): boolean =>
  useConnection.getState().online && usePreferences.getState().typingIndicator;

/** The text that is being written in a chat: kept as a draft, and told to the peer who may see it. */
export function useDraft(chatId: string) {
  const { t: translate } = useTranslation();
  /**
   * A pasted text that can't be sent doesn't even come into the field, which would take seconds. What came
   * back into it can be too long, and be made shorter.
   */
  const isShortEnough = (next: string): boolean => {
    const isTooLong = next.length > Math.max(MAX_TEXT_BYTES, current().length);
    if (isTooLong) themedAlert(translate("failures.textTooLong"));
    return !isTooLong;
  };
  const stored = useMessages((s) => s.drafts[chatId]);
  const writing = useWriting(stored, isShortEnough);
  const { text, current, field } = writing;
  const selection = useRef({ start: 0, end: 0 });
  /** Whether the text that waits to be stored still belongs to what is shown. */
  const unsaved = useRef<(() => boolean) | null>(null);
  const saving = useRef<ReturnType<typeof setTimeout> | undefined>(undefined);
  const typing = useRef<ReturnType<typeof setTimeout> | undefined>(undefined);

  const saveNow = async () => {
    clearTimeout(saving.current);
    const isStillShown = unsaved.current;
    unsaved.current = null;
    // Another profile may have been opened since it was written.
    if (!isStillShown?.()) return;
    const { saveDraft } = useMessages.getState();
    await saveDraft(chatId, current()).catch(() => {});
  };
  const saveSoon = () => {
    unsaved.current = rememberShownData();
    clearTimeout(saving.current);
    saving.current = setTimeout(() => void saveNow(), SAVE_DELAY_MS);
  };
  const apply = (change: Change) => {
    writing.write(change(current()));
    saveSoon();
    void saveNow();
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: when the screen comes and goes, or the user
  useEffect(() => {
    const fields = openFields();
    const own: OpenField = { chatId, isBegun: writing.isBegun, apply };
    fields.add(own);
    // No timer runs while the app is away, and it may end there.
    const stopFollowing = appState.onChange((status) => {
      if (status !== "active") void saveNow();
    });
    return () => {
      stopFollowing();
      clearTimeout(typing.current);
      void saveNow().then(() => fields.delete(own));
    };
  }, []);

  const noteWritten = () => {
    saveSoon();
    clearTimeout(typing.current);
    if (!mayTellTyping()) return;
    const isWriting = current() !== "";
    emitTyping(chatId, isWriting);
    if (isWriting) typing.current = setTimeout(() => emitTyping(chatId, false), TYPING_STOP_MS);
  };

  return {
    text,
    current,
    /** For the `TextField` in which it is written. */
    field: {
      ...field,
      onChange(reported: string) {
        const before = current();
        field.onChange(reported);
        if (current() === before) return;
        const sent = leaving().get(chatId) ?? "";
        const { start, end } = selection.current;
        const isInItsPlace = start < end && start < sent.length;
        if (isInItsPlace || !current().trimStart().startsWith(sent)) leaving().delete(chatId);
        noteWritten();
      },
      onSelectionChange(event: TextInputSelectionChangeEvent) {
        selection.current = event.nativeEvent.selection;
        field.onSelectionChange(event);
      },
    },
    write(next: string): void {
      writing.write(next);
      noteWritten();
    },
    /** For what isn't typed: neither kept as a draft yet nor told to the peer. */
    insert: (token: string): void => writing.write(current() + token),
    save: saveNow,
    /**
     * The text is being sent. Gives what takes it back when that fails, also after the screen has gone. It
     * stays stored for a moment more, or until `save`: deleted at once, it would hold the text up, and both
     * would be lost if the phone died before the chat has it.
     */
    clear(): (unsent: string) => void {
      const isStillShown = rememberShownData();
      clearTimeout(typing.current);
      writing.write("");
      saveSoon();
      if (usePreferences.getState().typingIndicator) emitTyping(chatId, false);
      return (unsent) => {
        // What was written meanwhile stays.
        if (isStillShown()) void changeDraft(chatId, (text) => putInFront(unsent, text));
      };
    },
    /**
     * The text is on its way, and stays until what this gives is called. What was written behind it meanwhile
     * is left then, and what was written in its place stays whole.
     */
    clearOnceSent(): () => Promise<void> {
      const isStillShown = rememberShownData();
      const sent = current().trim();
      leaving().set(chatId, sent);
      return async () => {
        if (!sent || !isStillShown() || leaving().get(chatId) !== sent) return;
        leaving().delete(chatId);
        await changeDraft(chatId, (text) => withoutFront(text, sent));
      };
    },
  };
}
