import { useCallback, useEffect, useRef, useState } from "react";
import { StyleSheet, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { AboveKeyboard } from "@/components/AboveKeyboard";
import { ImageViewerModal } from "@/components/ImageViewerModal";
import { useIsShown } from "@/components/shown";
import { useContacts } from "@/store/contacts";
import { messagesOf, useMessages } from "@/store/messages";
import { useTheme } from "@/theme";
import type { Contact } from "@/types/contact";
import type { Message } from "@/types/message";
import { ChatHeader } from "./chat/ChatHeader";
import { ChatStrips } from "./chat/ChatStrips";
import { Composer } from "./chat/Composer";
import { withContact } from "./chat/conversation";
import { ForwardModal } from "./chat/ForwardModal";
import { MessageActions } from "./chat/MessageActions";
import { MessageList, type MessageListHandle } from "./chat/MessageList";
import { PickedPicture } from "./chat/PickedPicture";
import { BlockedNotice, RequestBar } from "./chat/RequestBar";
import { useChatSearch } from "./chat/useChatSearch";
import { useKeyCheck } from "./chat/useKeyCheck";
import { useOpenChat, useReadReceipts } from "./chat/useOpenChat";
import { ChatWallpaper, loadWallpaper } from "./chat/Wallpaper";

interface ChatScreenProps {
  contact: Contact;
  onBack: () => void;
  onContactDetail?: () => void;
  onViewOnce?: (mediaUri: string, messageId: string) => void;
  onVerify?: () => void;
  onAttach?: () => void;
  /** To the timer of disappearing messages. */
  onEphemeral?: () => void;
}

interface Viewed {
  images: readonly string[];
  index: number;
}

/** The conversation with one contact. */
export function ChatScreen({ contact: opened, onBack, ...leads }: ChatScreenProps) {
  const { onContactDetail, onViewOnce, onVerify, onAttach, onEphemeral } = leads;
  const { bottom } = useSafeAreaInsets();
  const contact = useContacts((s) => s.get(opened.orvelId)) ?? opened;
  const chatId = contact.orvelId;
  const messages = useMessages(messagesOf(chatId));
  const wallpaper = useWallpaper(chatId);
  const search = useChatSearch(chatId);
  const changedKey = useKeyCheck(contact);
  useOpenChat(contact);
  useReadReceipts(contact, messages);

  const list = useRef<MessageListHandle>(null);
  const [replyTo, setReplyTo] = useState<Message | null>(null);
  const [selected, setSelected] = useState<Message | null>(null);
  const [forwarded, setForwarded] = useState<string | null>(null);
  const [viewed, setViewed] = useState<Viewed | null>(null);
  const showNewest = () => list.current?.showNewest();
  const select = useCallback((message: Message) => {
    if (!message.deleted) setSelected(message);
  }, []);
  const view = useCallback(
    (images: readonly string[], index: number) => setViewed({ images, index }),
    [],
  );

  return (
    <AboveKeyboard style={styles.all}>
      <ChatHeader
        contact={contact}
        search={search}
        onBack={onBack}
        onContactDetail={onContactDetail}
      />
      <ChatStrips
        contact={contact}
        changedKey={changedKey}
        search={search}
        onVerify={onVerify}
        onContactDetail={onContactDetail}
        onShowMessage={(message) => list.current?.show(message)}
      />
      <View style={styles.all}>
        <ChatWallpaper option={wallpaper} />
        <MessageList
          ref={list}
          chatId={chatId}
          mayFetch={!contact.pending}
          search={search}
          hasWallpaper={wallpaper !== 0}
          onReply={setReplyTo}
          onLongPress={select}
          onViewOnce={onViewOnce}
          onImagePress={view}
        />
      </View>
      <View style={{ paddingBottom: Math.max(bottom, 12) }}>
        {contact.blocked ? (
          <BlockedNotice />
        ) : contact.pending ? (
          <RequestBar contact={contact} onDeleted={onBack} />
        ) : (
          <Composer
            conversation={withContact(contact)}
            replyTo={replyTo}
            onReplyEnd={() => setReplyTo(null)}
            onSent={showNewest}
            onAttach={onAttach}
            onEphemeral={onEphemeral}
          />
        )}
      </View>
      <PickedPicture conversation={withContact(contact)} onSent={showNewest} />
      <MessageActions
        message={selected}
        onClose={() => setSelected(null)}
        onReply={setReplyTo}
        onForward={setForwarded}
      />
      <ForwardModal
        visible={forwarded !== null}
        body={forwarded ?? ""}
        onClose={() => setForwarded(null)}
      />
      <Viewer
        viewed={viewed}
        messages={search.matches ?? messages}
        onClose={() => setViewed(null)}
      />
    </AboveKeyboard>
  );
}

function useWallpaper(chatId: string): number {
  const [option, setOption] = useState(0);
  const isShown = useIsShown();
  useEffect(() => {
    if (!isShown) return;
    let isWanted = true;
    loadWallpaper(chatId).then(
      (stored) => isWanted && setOption(stored),
      () => {},
    );
    return () => {
      isWanted = false;
    };
  }, [chatId, isShown]);
  return option;
}

interface ViewerProps {
  viewed: Viewed | null;
  messages: readonly Message[];
  onClose: () => void;
}

function Viewer({ viewed, messages, onClose }: ViewerProps) {
  const { t } = useTheme();
  const videos = viewed
    ? messages
        .flatMap(({ attachments }) => attachments ?? [])
        .filter(({ type }) => type === "video")
        .map(({ uri }) => uri)
    : [];
  return (
    <ImageViewerModal
      t={t}
      images={viewed?.images ?? null}
      videos={videos}
      initialIndex={viewed?.index}
      onClose={onClose}
    />
  );
}

const styles = StyleSheet.create({ all: { flex: 1 } });
