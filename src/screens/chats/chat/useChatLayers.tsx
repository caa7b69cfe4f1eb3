import { type ReactNode, useCallback, useState } from "react";
import { ImageViewerModal } from "@/components/ImageViewerModal";
import { messagesOf, useMessages } from "@/store/messages";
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
export function useChatLayers({ kind, chatId }: Conversation, { matches }: ChatSearch): ChatLayers {
  const { t } = useTheme();
  const messages = useMessages(messagesOf(chatId));
  const [replyTo, setReplyTo] = useState<Message | null>(null);
  const [selected, setSelected] = useState<Message | null>(null);
  const [forwarded, setForwarded] = useState<string | null>(null);
  const [viewed, setViewed] = useState<Viewed | null>(null);
  const select = useCallback((message: Message) => {
    if (!message.deleted) setSelected(message);
  }, []);
  const view = useCallback<OnImagePress>((images, index) => setViewed({ images, index }), []);
  const layers = (
    <>
      <MessageActions
        message={selected}
        isGroup={kind === "group"}
        onClose={() => setSelected(null)}
        onReply={setReplyTo}
        onForward={setForwarded}
      />
      <ForwardModal
        visible={forwarded !== null}
        body={forwarded ?? ""}
        onClose={() => setForwarded(null)}
      />
      <ImageViewerModal
        t={t}
        images={viewed?.images ?? null}
        videos={viewed ? videosIn(matches ?? messages) : []}
        initialIndex={viewed?.index}
        onClose={() => setViewed(null)}
      />
    </>
  );
  return { replyTo, setReplyTo, select, view, layers };
}

const videosIn = (messages: readonly Message[]): string[] =>
  messages
    .flatMap(({ attachments }) => attachments ?? [])
    .filter(({ type }) => type === "video")
    .map(({ uri }) => uri);
