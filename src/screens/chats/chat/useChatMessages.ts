import { useDeferredValue, useEffect, useMemo, useRef, useState } from "react";
import { AccessibilityInfo } from "react-native";
import { useIsSeen } from "@/components/shown";
import i18n from "@/i18n";
import { SoundFX } from "@/sound/soundFX";
import { useMessages } from "@/store/messages";
import { hasOnlyUnloaded } from "@/store/messages/pages";
import type { Message } from "@/types/message";
import { spokenArrival } from "../bubble/spokenMessage";

/**
 * They sound, and a screen reader tells of them. Only for what arrives: not for older pages, nor for the
 * way back to the newest. And only to whoever has the chat in view: the phone may lie there locked.
 */
function useArrivals(messages: readonly Message[], isAtNewest: boolean): void {
  const last = useRef<Message | undefined>(undefined);
  const wasAtNewest = useRef(false);
  const newest = messages.at(-1);
  const isSeen = useIsSeen();
  useEffect(() => {
    const before = last.current; // none: the chat was empty, or not loaded yet
    const isNews = isSeen && wasAtNewest.current && isAtNewest;
    last.current = newest;
    wasAtNewest.current = isAtNewest;
    if (!isNews || newest?.direction !== "in") return;
    if (before && (newest.id === before.id || newest.createdAt <= before.createdAt)) return;
    void SoundFX.msgReceived();
    AccessibilityInfo.announceForAccessibility(spokenArrival(newest, i18n.t));
  }, [newest, isAtNewest, isSeen]);
}

/** What the open chat has in memory, and how to bring more. The messages come deferred. */
export function useChatMessages(chatId: string, messages: readonly Message[]) {
  // With the messages, or a chat would be told to have none before they are drawn.
  const isLoaded = useDeferredValue(useMessages((s) => s.loadedChats[chatId] ?? false));
  const hasNewer = useDeferredValue(useMessages((s) => s.hasNewer[chatId] ?? false));
  const moves = useDeferredValue(useMessages((s) => s.moves[chatId] ?? 0));
  // As it was when the chat was opened.
  const [firstNewId] = useState(() => useMessages.getState().firstUnread[chatId] ?? null);
  // Those above come once all that was loaded has expired, and are no news either.
  const hasOthers = useDeferredValue(useMessages((s) => hasOnlyUnloaded(s, chatId)));
  useArrivals(messages, isLoaded && !hasNewer && !hasOthers);
  const aside = useMessages((s) => s.aside[chatId]);
  const find = useMemo(() => {
    const byId = new Map(messages.map((message) => [message.id, message]));
    return (id: string) => byId.get(id) ?? aside?.get(id);
  }, [messages, aside]);
  const { loadOlder, loadNewer } = useMessages.getState();
  const ignore = () => {};
  return {
    isLoaded,
    hasNewer,
    moves,
    firstNewId,
    find,
    loadOlder: () => void loadOlder(chatId).catch(ignore),
    loadNewer: () => void loadNewer(chatId).catch(ignore),
  };
}
