/*
 * Holds what is open over a chat's messages and returns both the layers to draw and the functions
 * that open them. For the answered, selected, forwarded and viewed message only an id is state;
 * the message itself is read from the store's aside map at each change. A deletion therefore
 * closes the layer that shows it. The pictures being viewed are the exception: their addresses are
 * a copy made on opening.
 */
import { type ReactNode, useCallback, useState } from "react";
import { ImageViewerModal } from "@/components/ImageViewerModal";
import { useMessages } from "@/store/messages";
import { findShown } from "@/store/messages/state";
import { useTheme } from "@/theme";
import type { Message } from "@/types/message";
import type { OnImagePress } from "../bubble/pictures";
import type { Conversation } from "./conversation";
import { ForwardModal } from "./ForwardModal";
import { MessageActions } from "./MessageActions";

/** As they were when they were opened: once its upload has ended, the message names other files. */
interface Viewed {
  images: readonly string[];
  videos: readonly string[];
  /**
   * Where in images the viewer starts.
   */
  index: number;
}

interface ChatLayers {
  /** What the next text answers. */
  replyTo: Message | null;
  /**
   * Null takes the answer back.
   */
  setReplyTo: (message: Message | null) => void;
  /** Opens what can be done with a message. */
  select: (message: Message) => void;
  view: OnImagePress;
  layers: ReactNode;
}

/** What opens over the messages of a chat: their actions, forwarding, and pictures in full. */
export function useChatLayers({ kind, chatId }: Conversation, mayReply: boolean): ChatLayers {
  const { t } = useTheme();
  const [replyTo, setReplyTo] = useKept(chatId);
  const [selected, setSelected] = useKept(chatId);
  const [forwarded, setForwarded] = useKept(chatId);
  const [forwardedBody, setForwardedBody] = useState("");
  const [viewed, setViewed] = useState<Viewed | null>(null);
  const [viewedMessage, setViewedMessage] = useKept(chatId);
  // This alone opens and closes the viewer: viewed keeps its last value after closing.
  const isViewed = viewedMessage !== null && !viewedMessage.deleted;
  const view = useCallback<OnImagePress>(
    (messageId, images, index) => {
      // If the message isn't found, null is kept and the viewer stays closed, whatever pictures
      // were passed.
      const message = findShown(useMessages.getState(), chatId, messageId) ?? null;
      setViewedMessage(message);
      setViewed({ images, videos: message ? videosIn(message) : [], index });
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
        videos={viewed?.videos}
        initialIndex={viewed?.index}
        onClose={() => setViewedMessage(null)}
      />
    </>
  );
  // Without the right to reply the chosen message is only hidden; it shows again if the right
  // returns.
  return { replyTo: mayReply ? replyTo : null, setReplyTo, select: setSelected, view, layers };
}

/** A message as it is now, wherever the chat moves: its author may delete it meanwhile. */
function useKept(chatId: string): [Message | null, (message: Message | null) => void] {
  const [id, setId] = useState<string | null>(null);
  const message = useMessages((s) => (id ? s.aside[chatId]?.get(id) : null)) ?? null;
  const keep = useCallback(
    (next: Message | null) => {
      // Put aside before its id is set, as the lookup above searches only there and would find
      // nothing. Null clears the id but leaves the message aside.
      if (next) useMessages.getState().keepAside(chatId, [next]);
      setId(next?.id ?? null);
    },
    [chatId],
  );
  return [message, keep];
}

/**
 * The message's own file comes first, then its attachments: a video a with an image b and a video
 * c gives [a, c]. A video without an address is left out.
 */
const videosIn = ({ type, mediaUri: uri, attachments }: Message): string[] =>
  [{ type, uri }, ...(attachments ?? [])].flatMap((one) =>
    one.type === "video" && one.uri ? [one.uri] : [],
  );
