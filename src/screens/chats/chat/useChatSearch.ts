import { useCallback, useEffect, useMemo, useRef, useState } from "react";
import { useMessages } from "@/store/messages";
import type { Message, MessagePreview } from "@/types/message";

const QUIET_MS = 200;

export interface ChatSearch {
  isOpen: boolean;
  text: string;
  /** What the matches were found by. */
  foundText: string;
  /** Oldest first; null while nothing is searched for, and until the first answer. */
  matches: readonly Message[] | null;
  isSearching: boolean;
  current: number;
  open: () => void;
  /** Always the same function. */
  end: () => void;
  setText: (text: string) => void;
  move: (step: 1 | -1) => void;
}

interface Found {
  text: string;
  ids: readonly string[];
  /** The newest message that was looked at. */
  upTo: MessagePreview | undefined;
}

/** Finds messages of one chat, also those that aren't in memory. */
export function useChatSearch(chatId: string): ChatSearch {
  const [isOpen, setOpen] = useState(false);
  const [text, setText] = useState("");
  const [found, setFound] = useState<Found | null>(null);
  const [current, setCurrent] = useState(0);
  const wanted = text.trim(); // keyboards add a blank to a word that was picked
  const isOn = wanted !== "";

  useEffect(() => {
    if (!isOn) return;
    const end = new AbortController();
    const timer = setTimeout(() => {
      const { searchChat, keepAside, previews } = useMessages.getState();
      const upTo = previews[chatId];
      searchChat(chatId, wanted, end.signal).then(
        (matches) => {
          if (end.signal.aborted) return;
          keepAside(chatId, matches);
          setFound({ text: wanted, ids: matches.map(({ id }) => id), upTo });
          setCurrent(0);
        },
        () => {},
      );
    }, QUIET_MS);
    return () => {
      clearTimeout(timer);
      end.abort();
    };
  }, [chatId, wanted, isOn]);
  useNewMatches(chatId, isOn && found?.text === wanted ? found : null, setFound);

  const aside = useMessages((s) => s.aside[chatId]);
  const matches = useMemo(
    () =>
      found?.ids.flatMap((id) => aside?.get(id) ?? []).filter(({ deleted }) => !deleted) ?? null,
    [found, aside],
  );
  const last = (matches?.length ?? 0) - 1;
  const end = useCallback(() => {
    setOpen(false);
    setText("");
    setFound(null);
  }, []);
  // The same while nothing in it changes: the chat's messages are drawn anew with it.
  return useMemo(
    () => ({
      isOpen,
      text,
      foundText: found?.text ?? "",
      matches: isOn ? matches : null,
      isSearching: isOn && found?.text !== wanted,
      current: Math.max(0, Math.min(current, last)),
      open: () => setOpen(true),
      end,
      setText(next) {
        setText(next);
        if (next.trim() === "") setFound(null);
      },
      move: (step) => setCurrent((at) => Math.min(last, Math.max(0, at + step))),
    }),
    [isOpen, text, wanted, found, matches, isOn, current, last, end],
  );
}

/** Of what arrives after a search, only that is looked at. */
function useNewMatches(
  chatId: string,
  found: Found | null,
  setFound: (change: (found: Found | null) => Found | null) => void,
): void {
  const newest = useMessages((s) => (found ? s.previews[chatId] : undefined)); // else it is no matter
  const isLooking = useRef(false);
  useEffect(() => {
    const { text, upTo } = found ?? {};
    if (!text || !newest || newest.id === upTo?.id || isLooking.current) return;
    isLooking.current = true;
    const { searchNewer, keepAside } = useMessages.getState();
    const after = upTo ?? { id: "", createdAt: 0 };
    searchNewer(chatId, text, after)
      .catch(() => [])
      .then((matches) => {
        isLooking.current = false;
        keepAside(chatId, matches);
        setFound((before) => {
          // Another search has ended meanwhile: what came after it is looked at now.
          if (before?.text !== text) return before && { ...before };
          const others = before.ids.filter((id) => matches.every((match) => match.id !== id));
          return { text, ids: [...others, ...matches.map(({ id }) => id)], upTo: newest };
        });
      });
  }, [chatId, found, newest, setFound]);
}
