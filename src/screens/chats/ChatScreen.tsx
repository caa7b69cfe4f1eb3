/*
 * Lays out one conversation: header, strips, messages over a wallpaper, and a foot that depends on
 * the contact. The contact is looked up in the store at each change, and its blocked and pending
 * flags decide whether the foot is a notice, a request bar or the composer. The reply that is
 * begun in the list lives in useChatLayers and is handed to the composer, which ends it. The list
 * is steered through a ref: a strip can ask for a certain message, and whatever is sent asks for
 * the newest.
 */
import { useEffect, useRef, useState } from "react";
import { StyleSheet, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { AboveKeyboard } from "@/components/AboveKeyboard";
import { roomBelow } from "@/components/metrics";
import { useIsShown } from "@/components/shown";
import { useLargeText } from "@/components/useLargeText";
import { useContacts } from "@/store/contacts";
import type { Contact } from "@/types/contact";
import { ChatHeader } from "./chat/ChatHeader";
import { ChatStrips } from "./chat/ChatStrips";
import { Composer } from "./chat/Composer";
import { withContact } from "./chat/conversation";
import { MessageList, type MessageListHandle } from "./chat/MessageList";
import { PickedPicture } from "./chat/PickedPicture";
import { BlockedNotice, RequestBar } from "./chat/RequestBar";
import { useChatLayers } from "./chat/useChatLayers";
import { useChatSearch } from "./chat/useChatSearch";
import { useKeyCheck } from "./chat/useKeyCheck";
import { useOpenChat, useReadReceipts } from "./chat/useOpenChat";
import { ChatWallpaper, loadWallpaper } from "./chat/Wallpaper";

interface ChatScreenProps {
  /**
   * As it was when the screen opened; only its orvelId is relied on once the store knows the
   * contact.
   */
  contact: Contact;
  onBack: () => void;
  onContactDetail: () => void;
  onViewOnce: (mediaUri: string, messageId: string) => void;
  /** Without it the contact's page opens. */
  onVerify?: () => void;
  onAttach: () => void;
  /** To the timer of disappearing messages. */
  onEphemeral: () => void;
}

/** The conversation with one contact. */
export function ChatScreen({ contact: opened, onBack, ...leads }: ChatScreenProps) {
  const { onContactDetail, onViewOnce, onVerify, onAttach, onEphemeral } = leads;
  const { bottom } = useSafeAreaInsets();
  // The store's contact wins over the one handed in, so blocking or accepting it while the screen
  // is open changes the foot at once. The handed one serves as long as the store has none of that
  // id.
  const contact = useContacts((s) => s.get(opened.orvelId)) ?? opened;
  const chatId = contact.orvelId;
  const wallpaper = useWallpaper(chatId);
  const search = useChatSearch(chatId);
  const changedKey = useKeyCheck(contact);
  useOpenChat(chatId);
  useReadReceipts(contact);

  const conversation = withContact(contact);
  const list = useRef<MessageListHandle>(null);
  // Matches the choice of the foot below: the composer stands there exactly when this holds.
  // Without it the list gets no onReply, as a reply would have no field to go to.
  const canWrite = !contact.blocked && !contact.pending;
  const { replyTo, setReplyTo, select, view, layers } = useChatLayers(conversation, canWrite);
  // Reads the ref when called, not when drawn, so it does nothing while no list is mounted. The
  // composer and the picked picture share it.
  const showNewest = () => list.current?.showNewest();
  const [isWriting, setWriting] = useState(false);
  // The strips are kept brief while the user writes, and in large text also for a pending contact,
  // since the request bar then takes its share of the height.
  const isLarge = useLargeText();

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
        isBrief={isWriting || (isLarge && contact.pending === true)}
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
          onReply={canWrite ? setReplyTo : undefined}
          onLongPress={select}
          onViewOnce={onViewOnce}
          onImagePress={view}
        />
      </View>
      <View style={{ paddingBottom: roomBelow(bottom) }}>
        {contact.blocked ? (
          <BlockedNotice />
        ) : contact.pending ? (
          <RequestBar contact={contact} onDeleted={onBack} />
        ) : (
          <Composer
            conversation={conversation}
            replyTo={replyTo}
            onReplyEnd={() => setReplyTo(null)}
            onSent={showNewest}
            onAttach={onAttach}
            onEphemeral={onEphemeral}
            onWriting={setWriting}
          />
        )}
      </View>
      <PickedPicture conversation={conversation} onSent={showNewest} />
      {layers}
    </AboveKeyboard>
  );
}

/**
 * Gives the stored wallpaper of a chat, and 0, which the screen takes as having none, until it has
 * been read. If reading fails, the option stays as it was.
 */
function useWallpaper(chatId: string): number {
  const [option, setOption] = useState(0);
  const isShown = useIsShown();
  useEffect(() => {
    // Because isShown is a dependency, the option is read again when the screen comes back into
    // view, which picks up a choice made in the meantime.
    if (!isShown) return;
    let isWanted = true;
    loadWallpaper(chatId).then(
      (stored) => isWanted && setOption(stored),
      () => {},
    );
    // Runs before the next load and when the screen goes, so a slow answer for an earlier chat
    // can't overwrite the option of the present one.
    return () => {
      isWanted = false;
    };
  }, [chatId, isShown]);
  return option;
}

const styles = StyleSheet.create({ all: { flex: 1 } });
