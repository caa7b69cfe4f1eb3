/*
 * Works out what can be done with one message and does it, leaving the look to
 * MessageActionsSheet. Direction, delivery state and isGroup decide which callbacks the sheet
 * gets, and an undefined one stands for an action that doesn't apply. Deletions ask first through
 * confirm, and failures of the store actions end in an alert. Message and identity are taken when
 * needed, with no state kept here.
 */
import { useTranslation } from "react-i18next";
import { alertAfterWait, themedAlert } from "@/components/themedAlert";
import { reasonOf } from "@/i18n/reasonOf";
import { shownText } from "@/screens/groups/chat/sender";
import { captionOf } from "@/socket/bodyMarkers";
import { sendDeleteForEveryone } from "@/socket/controlMessages";
import { retryFailedMessage } from "@/socket/outbox";
import { zeroTrustBlocks } from "@/store/contacts";
import { useIdentity } from "@/store/identity";
import { useMessages } from "@/store/messages";
import type { Message } from "@/types/message";
import { bubbleKind } from "../bubble/kind";
import { nameInPlaceOfWords } from "../bubble/quotedText";
import { MessageActionsSheet } from "./MessageActionsSheet";

/** Sent again as people see it. Of media only what was written to them would go. */
export function isForwardable(message: Message): boolean {
  const { kind } = bubbleKind(message);
  const isMedia = ["image", "video", "attachments"].includes(kind);
  // An image captioned "Look" can be forwarded, one with a caption of spaces can't.
  if (isMedia) return captionOf(message).trim() !== "";
  return ["text", "location", "contact", "sticker"].includes(kind);
}

interface MessageActionsProps {
  message: Message | null;
  /** Members keep their copies, and nothing is pinned for them. */
  isGroup?: boolean;
  onClose: () => void;
  /** Missing where nothing can be written. */
  onReply?: (message: Message) => void;
  /**
   * The body is the text as shown, which in a group can differ from message.body.
   */
  onForward: (message: Message, body: string) => void;
}

export function MessageActions(props: MessageActionsProps) {
  const { message, isGroup = false, onClose, onReply, onForward } = props;
  const { t: translate } = useTranslation();
  const { toggleStar, togglePin, toggleReaction, softDelete } = useMessages.getState();
  // Made on each render, ahead of the work, and shared by the failure handlers below.
  const say = alertAfterWait();
  // Takes the title first and the error later, so the result can be passed straight to catch.
  const tell = (title: string) => (error: unknown) => say(translate(title), reasonOf(error));
  const failed = tell("common.error");
  if (!message) return null;

  const { id, chatId, direction, deliveryStatus } = message;
  // The same text decides whether forwarding is offered and is what gets forwarded. The sheet
  // itself gets an empty body when nameInPlaceOfWords has a name to show for the message.
  const body = isGroup ? shownText(message) : message.body;
  const isOwn = direction === "out";
  // Runs work on the destructive button only. It takes a function and not a promise, as a promise
  // would mean the deletion had begun before the answer.
  const confirm = (title: string, text: string, action: string, work: () => Promise<void>) =>
    themedAlert(translate(title), translate(text), [
      { text: translate("common.cancel"), style: "cancel" },
      {
        text: translate(action),
        style: "destructive",
        onPress: () => void work().catch(failed),
      },
    ]);
  const remove = () =>
    confirm(
      isGroup ? "groupChat.deleteMessage" : "chat.deleteMessage",
      isGroup ? "groupChat.deleteMessageConfirm" : "chat.deleteMessageDesc",
      "common.delete",
      () => softDelete(chatId, id),
    );
  // Handed to the sheet for one's own messages outside groups. It goes through the socket, whereas
  // remove changes the store.
  const removeForAll = () =>
    confirm("chat.deleteForAll", "chat.deleteForAllDesc", "chat.deleteForAllBtn", () =>
      sendDeleteForEveryone(chatId, id),
    );
  // The user's own ID goes along to say whose reaction is toggled. Without an identity nothing
  // happens.
  const react = (emoji: string) => {
    const { identity } = useIdentity.getState();
    if (identity) void toggleReaction(chatId, id, emoji, identity.orvelId).catch(failed);
  };
  // Closes the sheet first, so the alerts that may follow don't meet it open. Failure comes in two
  // ways: a false result is told here with a fixed explanation, while a thrown error reaches the
  // catch at onRetrySend and is told with its reason under the same title.
  const retry = async () => {
    const { identity } = useIdentity.getState();
    onClose();
    if (!identity) return;
    if (zeroTrustBlocks(chatId)) return themedAlert(translate("chat.zeroTrustBlock"));
    const isTried = await retryFailedMessage(identity, chatId, id);
    if (!isTried) say(translate("chat.sendError"), translate("chat.retrySendDesc"));
  };

  return (
    <MessageActionsSheet
      visible
      body={nameInPlaceOfWords(message, translate) ? "" : body}
      starred={message.starred ?? false}
      pinned={message.pinned ?? false}
      canDelete={isOwn}
      onClose={onClose}
      onReply={onReply && (() => onReply(message))}
      onForward={isForwardable({ ...message, body }) ? () => onForward(message, body) : undefined}
      onStar={() => void toggleStar(chatId, id).catch(failed)}
      onPin={isGroup ? undefined : () => void togglePin(chatId, id).catch(failed)}
      onDelete={remove}
      onDeleteForAll={isOwn && !isGroup ? removeForAll : undefined}
      onReact={react}
      onRetrySend={
        isOwn && deliveryStatus === "failed"
          ? () => void retry().catch(tell("chat.sendError"))
          : undefined
      }
    />
  );
}
