import { useEffect, useRef, useState } from "react";
import { appState } from "@/platform/appState";
import { emitTyping } from "@/socket/controlMessages";
import { useConnection } from "@/store/connection";
import { useMessages } from "@/store/messages";
import { usePreferences } from "@/store/preferences";
import { rememberShownData } from "@/store/shownData";

const SAVE_DELAY_MS = 800;
const TYPING_STOP_MS = 3_000;

interface Pending {
  text: string;
  isStillShown: () => boolean;
}

const mayTellTyping = (): boolean =>
  useConnection.getState().online && usePreferences.getState().typingIndicator;

/** The text that is being written: kept as a draft, and told to the peer who may see it. */
export function useDraft(chatId: string) {
  const [text, setText] = useState(() => useMessages.getState().drafts[chatId] ?? "");
  const latest = useRef(text);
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
    latest.current = next;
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

  return {
    text,
    write(next: string) {
      keep(next);
      clearTimeout(typing.current);
      if (!mayTellTyping()) return;
      emitTyping(chatId, next !== "");
      if (next !== "") typing.current = setTimeout(() => emitTyping(chatId, false), TYPING_STOP_MS);
    },
    /** For what isn't typed: neither kept as a draft yet nor told to the peer. */
    insert(token: string): void {
      latest.current += token;
      setText(latest.current);
    },
    /** The text has gone another way. What was changed meanwhile stays. */
    forget(gone: string): void {
      if (latest.current.trim() !== gone) return;
      keep("");
      saveNow();
    },
    /** The text is being sent. Gives what takes it back when that fails, also after the screen has gone. */
    clear(): (unsent: string) => void {
      const isStillShown = rememberShownData();
      clearTimeout(typing.current);
      keep("");
      saveNow();
      if (usePreferences.getState().typingIndicator) emitTyping(chatId, false);
      return (unsent) => {
        // What was written meanwhile stays.
        const { current: now } = latest;
        keep(now.trim() ? `${unsent}\n${now}` : unsent, isStillShown);
        saveNow();
      };
    },
  };
}
