import { useEffect, useState } from "react";
import { useMessages } from "@/store/messages";
import type { Message } from "@/types/message";

const QUIET_MS = 200;

export interface ChatSearch {
  text: string;
  /** Oldest first; null while nothing is searched for, and until the first answer. */
  matches: readonly Message[] | null;
  current: number;
  setText: (text: string) => void;
  move: (step: 1 | -1) => void;
}

/** Finds messages of one chat, also those that aren't in memory. */
export function useChatSearch(chatId: string): ChatSearch {
  const [text, setText] = useState("");
  const [found, setFound] = useState<readonly Message[] | null>(null);
  const [current, setCurrent] = useState(0);
  const newest = useMessages((s) => s.previews[chatId]?.id);
  const isOn = text.trim() !== "";

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new message may be a match
  useEffect(() => {
    if (!isOn) return;
    const end = new AbortController();
    const timer = setTimeout(() => {
      useMessages
        .getState()
        .searchChat(chatId, text, end.signal)
        .then(
          (matches) => {
            if (end.signal.aborted) return;
            setFound(matches);
            setCurrent(0);
          },
          () => {},
        );
    }, QUIET_MS);
    return () => {
      clearTimeout(timer);
      end.abort();
    };
  }, [chatId, text, isOn, newest]);

  const last = (found?.length ?? 0) - 1;
  return {
    text,
    matches: isOn ? found : null,
    current,
    setText(next) {
      setText(next);
      if (next.trim() === "") setFound(null);
    },
    move: (step) => setCurrent((at) => Math.min(last, Math.max(0, at + step))),
  };
}
