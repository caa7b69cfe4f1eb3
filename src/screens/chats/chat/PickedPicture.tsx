/*
 * Shows the media editor while the message store holds a picked picture for this chat, and sends
 * what comes out of it. Cancelling and sending both go through `close`, which empties the store's
 * entry; that makes `picked` undefined and the editor goes away.
 */
import { useTranslation } from "react-i18next";
import { useOpening } from "@/components/useOpening";
import { discardFiles } from "@/platform/files/discardFiles";
import { type EditedImage, MediaEditorModal } from "@/screens/media/MediaEditorModal";
import { refusedByZeroTrust, sendAndTell } from "@/screens/media/sendAndTell";
import { sendMedia } from "@/socket/sendMedia";
import { sendViewOnce } from "@/socket/sendViewOnce";
import { useIdentity } from "@/store/identity";
import { useMessages } from "@/store/messages";
import { useTheme } from "@/theme";
import type { Conversation } from "./conversation";

interface PickedPictureProps {
  conversation: Conversation;
  onSent: () => void;
}

/** Opens the editor for a picture that was picked for this chat. It waits for its chat until then. */
export function PickedPicture({ conversation, onSent }: PickedPictureProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { chatId } = conversation;
  const contact = conversation.kind === "contact" ? conversation.contact : null;
  const picked = useMessages((s) => s.pendingMediaUri[chatId]);
  const isOpen = useOpening(picked !== undefined);

  // Discards the picked file unless it is the very one named by `kept`. If the editor returned a
  // new file, the picked one is no longer needed; if it returned the picked one, that file is
  // about to be sent and must stay.
  const close = (kept?: string) => {
    useMessages.getState().setPendingMedia(chatId, null);
    if (picked && picked !== kept) discardFiles([picked]);
  };
  const send = ({ uri, caption, isViewOnce }: EditedImage) => {
    const { identity } = useIdentity.getState();
    // A refused send leaves the store's entry alone, so the editor stays with its picture. Only a
    // separate edited file is discarded, as `picked` is still on show.
    if (!identity || refusedByZeroTrust(chatId)) {
      if (uri !== picked) discardFiles([uri]);
      return;
    }
    close(uri);
    onSent();
    void sendAndTell(() =>
      isViewOnce && contact
        ? sendViewOnce({ identity, contact, kind: "image", uri, caption })
        : sendMedia({ identity, chatId, draft: { type: "image", body: caption, mediaUri: uri } }),
    );
  };

  if (!picked) return null;
  return (
    <MediaEditorModal
      t={t}
      visible={isOpen}
      imageUri={picked}
      captionPlaceholder={translate("chat.addCaption")}
      allowViewOnce={contact !== null}
      onCancel={() => close()}
      onSend={send}
    />
  );
}
