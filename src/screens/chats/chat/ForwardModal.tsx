/*
 * Offers the contacts that aren't blocked and sends the given text to the one picked. ContactSheet
 * does the listing and hands back a contact; forward then checks, sends and closes. The ID in
 * sendingTo connects the two, as it marks the busy row and holds off a second pick.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { ActivityIndicator } from "react-native";
import { ContactSheet } from "@/components/ContactSheet";
import { Icon } from "@/components/Icon";
import { alertAfterWait, themedAlert } from "@/components/themedAlert";
import { useAcquaintances } from "@/components/useAcquaintances";
import { reasonOf } from "@/i18n/reasonOf";
import { sendText } from "@/socket/sendText";
import { zeroTrustBlocks } from "@/store/contacts";
import { useIdentity } from "@/store/identity";
import { useTheme } from "@/theme";
import type { Contact } from "@/types/contact";

interface ForwardModalProps {
  visible: boolean;
  body: string;
  onClose: () => void;
}

/** Sends a text again, to one of the contacts. */
export function ForwardModal({ visible, body, onClose }: ForwardModalProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const [query, setQuery] = useState("");
  // Null when nothing is under way. Set, it makes forward return early and turns that contact's
  // arrow into a spinner.
  const [sendingTo, setSendingTo] = useState<string | null>(null);
  const contacts = useAcquaintances();

  const forward = async (contact: Contact) => {
    const { identity } = useIdentity.getState();
    if (!identity || sendingTo) return;
    // Leaves before sendingTo is set, so the sheet stays open and another contact can be picked.
    if (zeroTrustBlocks(contact.orvelId)) return themedAlert(translate("chat.zeroTrustBlock"));
    const tell = alertAfterWait();
    setSendingTo(contact.orvelId);
    try {
      await sendText({ identity, contact, text: body });
      // Reached on success alone. After a failure the sheet and its query stay as they were, ready
      // for another try.
      onClose();
      setQuery("");
    } catch (error) {
      tell(translate("common.error"), reasonOf(error));
    }
    // Runs after success and failure alike, since the catch doesn't throw on. Without it no
    // further pick would be accepted.
    setSendingTo(null);
  };

  return (
    <ContactSheet
      t={t}
      visible={visible}
      title={translate("forwardModal.title")}
      contacts={contacts.filter(({ blocked }) => !blocked)}
      emptyText={translate("forwardModal.noContacts")}
      query={query}
      onQuery={setQuery}
      onClose={onClose}
      onPick={(contact) => void forward(contact)}
      busyWith={sendingTo}
      trailing={({ orvelId }) =>
        orvelId === sendingTo ? (
          <ActivityIndicator color={t.accent} />
        ) : (
          <Icon name="Forward" size={18} color={t.textDim} />
        )
      }
    />
  );
}
