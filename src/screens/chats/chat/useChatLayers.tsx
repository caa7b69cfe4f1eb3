import { type ReactNode, useCallback, useState } from "react";
import { ImageViewerModal } from "@/components/ImageViewerModal";
import { messagesOf, useMessages } from "@/store/messages";
import { findShown } from "@/store/messages/state";
import { useTheme } from "@/theme";
import type { Message } from "@/types/message";
import type { OnImagePress } from "../bubble/pictures";
import type { Conversation } from "./conversation";
import { ForwardModal } from "./ForwardModal";
import { MessageActions } from "./MessageActions";
import type { ChatSearch } from "./useChatSearch";

interface Viewed {
  images: readonly string[];
  index: number;
}

interface ChatLayers {
  /** What the next text answers. */
  replyTo: Message | null;
  setReplyTo: (message: Message | null) => void;
  /** Opens what can be done with a message. */
  select: (message: Message) => void;
  view: OnImagePress;
  layers: ReactNode;
}

/** What opens over the messages of a chat: their actions, forwarding, and pictures in full. */
export function useChatLayers(
  { kind, chatId }: Conversation,
  { matches }: ChatSearch,
  mayReply: boolean,
): ChatLayers {
  const { t } = useTheme();
  const [replyTo, setReplyTo] = useKept(chatId);
  const [selected, setSelected] = useKept(chatId);
  const [forwarded, setForwarded] = useKept(chatId);
  const [forwardedBody, setForwardedBody] = useState("");
  const [viewed, setViewed] = useState<Viewed | null>(null);
  const [viewedMessage, setViewedMessage] = useKept(chatId);
  const isViewed = viewedMessage !== null && !viewedMessage.deleted;
  const messages = useMessages((s) => (isViewed ? messagesOf(chatId)(s) : null));
  const view = useCallback<OnImagePress>(
    (messageId, images, index) => {
      setViewedMessage(findShown(useMessages.getState(), chatId, messageId) ?? null);
      setViewed({ images, index });
    },
    [chatId, setViewedMessage],
  );
  const layers = (
    <>
      <MessageActions
        message={selected?.deleted ? null : selected}
        isGroup={kind === "group"}
        onClose={() => setSelected(null)}
        onReply={mayReply ? setReplyTo : undefined}
        onForward={(message, body) => {
          setForwarded(message);
          setForwardedBody(body);
        }}
      />
      <ForwardModal
        visible={forwarded !== null && !forwarded.deleted}
        body={forwardedBody}
        onClose={() => setForwarded(null)}
      />
      <ImageViewerModal
        t={t}
        images={isViewed && viewed ? viewed.images : null}
        videos={videosIn((isViewed && matches) || messages || [])}
        initialIndex={viewed?.index}
        onClose={() => setViewedMessage(null)}
      />
    </>
  );
  return { replyTo: mayReply ? replyTo : null, setReplyTo, select: setSelected, view, layers };
}

/** A message as it is now, wherever the chat moves: its author may delete it meanwhile. */
function useKept(chatId: string): [Message | null, (message: Message | null) => void] {
  const [id, setId] = useState<string | null>(null);
  const message = useMessages((s) => (id ? s.aside[chatId]?.get(id) : null)) ?? null;
  const keep = useCallback(
    (next: Message | null) => {
      if (next) useMessages.getState().keepAside(chatId, [next]);
      setId(next?.id ?? null);
    },
    [chatId],
  );
  return [message, keep];
}

const videosIn = (messages: readonly Message[]): string[] =>
  messages
    .flatMap(({ type, mediaUri: uri, attachments }) => [{ type, uri }, ...(attachments ?? [])])
    .flatMap(({ type, uri }) => (type === "video" && uri ? [uri] : []));
