import { useState } from "react";
import { useTranslation } from "react-i18next";
import { ContactPickerSheet } from "@/components/ContactPickerSheet";
import { themedAlert } from "@/components/themedAlert";
import { useAcquaintances } from "@/components/useAcquaintances";
import { useMounted } from "@/components/useMounted";
import type { PickedFile } from "@/platform/pickers/types";
import { type AttachEntry, AttachSheetScreen } from "@/screens/media/AttachSheetScreen";
import { useTheme } from "@/theme";
import type { Contact } from "@/types/contact";
import { discardFiles } from "@/utils/discardFiles";
import { messageOf } from "@/utils/messageOf";
import { handleFilePick, previewSeveral, shareContact } from "./attachments";
import { pop } from "./navigation";

interface AttachPlaceProps {
  contact: Contact;
  /** In place of the sheet. */
  onOpen: (screen: Exclude<AttachEntry, "file" | "contact">) => void;
}

/** The attach sheet of a chat, and what its choices lead to. */
export function AttachPlace({ contact, onOpen }: AttachPlaceProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const contacts = useAcquaintances();
  const [isSharing, setSharing] = useState(false);
  const mounted = useMounted();
  const preview = (kind: "image" | "file") => (picked: PickedFile[]) => {
    if (mounted.current) previewSeveral(contact, kind, picked);
    else discardFiles(picked.map(({ uri }) => uri));
  };
  const pickFiles = () =>
    handleFilePick(contact, preview("file")).catch((error) => {
      themedAlert(translate("common.error"), messageOf(error));
      if (mounted.current) pop();
    });
  const choose = (entry: AttachEntry) => {
    if (entry === "contact") setSharing(true);
    else if (entry === "file") void pickFiles();
    else onOpen(entry);
  };
  return (
    <>
      <AttachSheetScreen
        chatId={contact.orvelId}
        onBack={pop}
        onPick={choose}
        onMultipleImages={preview("image")}
      />
      <ContactPickerSheet
        t={t}
        visible={isSharing}
        contacts={contacts.filter(({ orvelId }) => orvelId !== contact.orvelId)}
        title={translate("attach.shareContactTitle")}
        emptyText={translate("attach.shareContactEmpty")}
        trailingIcon="send"
        onClose={() => setSharing(false)}
        onPick={(shared) => {
          setSharing(false);
          void shareContact(contact, shared);
        }}
      />
    </>
  );
}
