import { useEffect, useRef } from "react";
import { useTranslation } from "react-i18next";
import type { TextInputSelectionChangeEvent } from "react-native";
import { themedAlert } from "@/components/themedAlert";
import { useLatestState } from "@/components/useLatestState";
import { appState } from "@/platform/appState";
import { FIELDS_CHANGE_LATE } from "@/platform/lateFields";
import { emitTyping } from "@/socket/controlMessages";
import { MAX_TEXT_BYTES } from "@/socket/typedText";
import { useConnection } from "@/store/connection";
import { useMessages } from "@/store/messages";
import { usePreferences } from "@/store/preferences";
import { rememberShownData } from "@/store/shownData";
import { NOTHING_LATE, putInFront, readCursor, readField } from "./lateField";

const SAVE_DELAY_MS = 800;
const TYPING_STOP_MS = 3_000;

interface Pending {
  text: string;
  isStillShown: () => boolean;
}

const mayTellTyping = (): boolean =>
  useConnection.getState().online && usePreferences.getState().typingIndicator;

/**
 * The text that is being written: kept as a draft, and told to the peer who may see it. `text` is drawn;
 * what is done with it takes `current()`, for letters and taps that have waited come before a drawing.
 */
export function useDraft(chatId: string) {
  const { t: translate } = useTranslation();
  const [text, setText, latest] = useLatestState(() => useMessages.getState().drafts[chatId] ?? "");
  const late = useRef(NOTHING_LATE);
  const cursor = useRef(0);
  const pending = useRef<Pending | null>(null);
  const saving = useRef<ReturnType<typeof setTimeout> | undefined>(undefined);
  const typing = useRef<ReturnType<typeof setTimeout> | undefined>(undefined);

  const saveNow = () => {
    clearTimeout(saving.current);
    const draft = pending.current;
    pending.current = null;
    // Another profile may have been opened since it was written.
    if (!draft?.isStillShown()) return;
    void useMessages
      .getState()
      .saveDraft(chatId, draft.text)
      .catch(() => {});
  };
  const keep = (next: string, isStillShown = rememberShownData()) => {
    setText(next);
    pending.current = { text: next, isStillShown };
    clearTimeout(saving.current);
    saving.current = setTimeout(saveNow, SAVE_DELAY_MS);
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: when the screen goes, or the user
  useEffect(() => {
    // No timer runs while the app is away, and it may end there.
    const stopFollowing = appState.onChange((status) => {
      if (status !== "active") saveNow();
    });
    return () => {
      stopFollowing();
      clearTimeout(typing.current);
      saveNow();
    };
  }, []);

  const empty = () => {
    // From the very front the cursor won't move when the field is emptied: nothing would tell.
    const isLate = FIELDS_CHANGE_LATE && cursor.current > 0;
    late.current = { gone: late.current.gone + (isLate ? latest.current : ""), back: "" };
    keep("");
    saveNow();
  };
  const write = (next: string) => {
    keep(next);
    clearTimeout(typing.current);
    if (!mayTellTyping()) return;
    emitTyping(chatId, next !== "");
    if (next !== "") typing.current = setTimeout(() => emitTyping(chatId, false), TYPING_STOP_MS);
  };

  const field = {
    value: text,
    /**
     * A pasted text that can't be sent doesn't even come into the field, which would take seconds. What
     * came back into it can be too long, and be made shorter.
     */
    onChange(reported: string) {
      const [next, stillLate] = readField(reported, late.current);
      late.current = stillLate;
      if (next.length > Math.max(MAX_TEXT_BYTES, latest.current.length))
        themedAlert(translate("failures.textTooLong"));
      else write(next);
    },
    onSelectionChange({ nativeEvent: { selection } }: TextInputSelectionChangeEvent) {
      cursor.current = selection.end;
      late.current = readCursor(selection.end, latest.current, late.current);
    },
    /** Out of use, it was changed at once, and says nothing of its cursor. */
    onFocus() {
      late.current = NOTHING_LATE;
    },
  };
  return {
    text,
    current: () => latest.current,
    /** For the `TextField` in which it is written. */
    field,
    write,
    /** For what isn't typed: neither kept as a draft yet nor told to the peer. */
    insert(token: string): void {
      setText(latest.current + token);
    },
    /** The text has gone another way. What was changed meanwhile stays. */
    forget(sent: string): void {
      if (latest.current.trim() === sent) empty();
    },
    /** The text is being sent. Gives what takes it back when that fails, also after the screen has gone. */
    clear(): (unsent: string) => void {
      const isStillShown = rememberShownData();
      clearTimeout(typing.current);
      empty();
      if (usePreferences.getState().typingIndicator) emitTyping(chatId, false);
      return (unsent) => {
        // What was written meanwhile stays.
        keep(putInFront(unsent, latest.current), isStillShown);
        if (FIELDS_CHANGE_LATE) late.current = { ...late.current, back: unsent };
        saveNow();
      };
    },
  };
}
