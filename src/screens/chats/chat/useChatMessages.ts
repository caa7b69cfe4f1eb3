import { useEffect, useMemo, useRef, useState } from "react";
import { SoundFX } from "@/sound/soundFX";
import { messagesOf, useMessages } from "@/store/messages";
import type { Message } from "@/types/message";

/** The first message that came while the chat was closed; fixed as long as the screen lives. */
function useFirstNew(chatId: string, messages: readonly Message[]): string | null {
  const [unreadAtOpen] = useState(() => useMessages.getState().unreadCounts[chatId] ?? 0);
  const found = useRef<string | null>(null);
  const isAtNewest = useMessages((s) => (s.loadedChats[chatId] && !s.hasNewer[chatId]) ?? false);
  if (found.current === null && unreadAtOpen > 0 && isAtNewest) {
    found.current = messages.at(-unreadAtOpen)?.id ?? null;
  }
  return found.current;
}

/** Only for what arrives: not for older pages, nor for the way back to the newest. */
function useArrivalSound(messages: readonly Message[], isAtNewest: boolean): void {
  const last = useRef<Message | undefined>(undefined);
  const wasAtNewest = useRef(false);
  const newest = messages.at(-1);
  useEffect(() => {
    const before = last.current;
    const isNews = before !== undefined && wasAtNewest.current && isAtNewest;
    last.current = newest;
    wasAtNewest.current = isAtNewest;
    if (isNews && newest && newest.id !== before.id && newest.createdAt > before.createdAt) {
      if (newest.direction === "in") void SoundFX.msgReceived();
    }
  }, [newest, isAtNewest]);
}

/** What the open chat has in memory, and how to bring more. */
export function useChatMessages(chatId: string) {
  const messages = useMessages(messagesOf(chatId));
  const isLoaded = useMessages((s) => s.loadedChats[chatId] ?? false);
  const hasNewer = useMessages((s) => s.hasNewer[chatId] ?? false);
  const firstNewId = useFirstNew(chatId, messages);
  useArrivalSound(messages, isLoaded && !hasNewer);
  const byId = useMemo(() => new Map(messages.map((message) => [message.id, message])), [messages]);
  const { loadOlder, loadNewer } = useMessages.getState();
  const ignore = () => {};
  return {
    messages,
    isLoaded,
    hasNewer,
    firstNewId,
    byId,
    loadOlder: () => void loadOlder(chatId).catch(ignore),
    loadNewer: () => void loadNewer(chatId).catch(ignore),
  };
}
