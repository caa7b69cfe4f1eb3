/*
 * Shows the attach sheet of one conversation and carries out what is chosen there. Files and
 * several images go from their picker to a preview page, a contact goes from the picker sheet to
 * shareContact, and other entries are handed to onOpen. A picker can answer late, so the mounted
 * ref decides whether its result may still change the navigation.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { ContactPickerSheet } from "@/components/ContactPickerSheet";
import { alertAfterWait } from "@/components/themedAlert";
import { useAcquaintances } from "@/components/useAcquaintances";
import { useMounted } from "@/components/useMounted";
import { reasonOf } from "@/i18n/reasonOf";
import { discardFiles } from "@/platform/files/discardFiles";
import type { PickedFile } from "@/platform/pickers/types";
import type { Conversation } from "@/screens/chats/chat/conversation";
import { type AttachEntry, AttachSheetScreen } from "@/screens/media/AttachSheetScreen";
import { useTheme } from "@/theme";
import { handleFilePick, previewSeveral, shareContact } from "./attachments";
import { pop } from "./navigation";

interface AttachPlaceProps {
  conversation: Conversation;
  /** In place of the sheet. A group has none of them. */
  onOpen?: (screen: Exclude<AttachEntry, "file" | "contact">) => void;
}

/** The attach sheet of a chat, and what its choices lead to. */
export function AttachPlace({ conversation, onOpen }: AttachPlaceProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const contacts = useAcquaintances();
  // Whoever is in the chat already is not offered for sharing: the members of a group, or the one
  // contact of a direct chat.
  const isIn = conversation.kind === "group" ? conversation.group.members : [conversation.chatId];
  const [isSharing, setSharing] = useState(false);
  const mounted = useMounted();
  // previewSeveral pops the page on top. If this sheet has gone while the picker was open, that
  // would be some other page, so the picked files are discarded instead.
  const preview = (kind: "image" | "file") => (picked: PickedFile[]) => {
    if (mounted.current) previewSeveral(conversation, kind, picked);
    else discardFiles(picked.map(({ uri }) => uri));
  };
  const pickFiles = () => {
    const tell = alertAfterWait();
    return handleFilePick(conversation, preview("file")).catch((error) => {
      tell(translate("common.error"), reasonOf(error));
      // The same holds after a failure: the error is told either way, but only a sheet that is
      // still there is closed.
      if (mounted.current) pop();
    });
  };
  const choose = (entry: AttachEntry) => {
    if (entry === "contact") setSharing(true);
    else if (entry === "file") void pickFiles();
    else onOpen?.(entry);
  };
  return (
    <>
      <AttachSheetScreen
        chatId={conversation.chatId}
        isGroup={conversation.kind === "group"}
        onBack={pop}
        onPick={choose}
        onMultipleImages={preview("image")}
      />
      <ContactPickerSheet
        t={t}
        visible={isSharing}
        contacts={contacts.filter(({ orvelId }) => !isIn.includes(orvelId))}
        title={translate("attach.shareContactTitle")}
        emptyText={translate("attach.shareContactEmpty")}
        trailingIcon="send"
        onClose={() => setSharing(false)}
        onPick={(shared) => {
          // Closed here in any case, because shareContact may return early and leave the attach
          // sheet open.
          setSharing(false);
          void shareContact(conversation, shared);
        }}
      />
    </>
  );
}
