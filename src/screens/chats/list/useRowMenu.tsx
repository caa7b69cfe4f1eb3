/*
 * Builds the menu for one chat row: pin, archive, clear and delete. The chosen contact is the
 * state that holds it together: setting it opens the menu and fills its items, and null closes it.
 * The two destructive items ask for confirmation before they touch a store, and report a failure
 * in an alert.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { FloatingMenu } from "@/components/FloatingMenu";
import { Icon } from "@/components/Icon";
import { themedAlert } from "@/components/themedAlert";
import { reasonOf } from "@/i18n/reasonOf";
import { useContacts } from "@/store/contacts";
import { deleteChat } from "@/store/deleteChat";
import { useMessages } from "@/store/messages";
import { useTheme } from "@/theme";
import type { Contact } from "@/types/contact";

/** What can be done with a whole conversation. Gives the menu, and what opens it. */
export function useRowMenu() {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  // Holds the contact as it was when the menu opened, so the labels and the toggles below go by
  // that moment.
  const [contact, setContact] = useState<Contact | null>(null);
  const close = () => setContact(null);

  // Nothing is deleted unless the destructive button is pressed; cancelling has no handler to run.
  const confirm = (title: string, message: string, name: string, onDelete: () => void) =>
    themedAlert(translate(title), translate(message, { name }), [
      { text: translate("common.cancel"), style: "cancel" },
      { text: translate("common.delete"), style: "destructive", onPress: onDelete },
    ]);
  const tellFailure = (error: unknown) => themedAlert(translate("common.error"), reasonOf(error));

  const itemsFor = ({ orvelId, name, pinned, archived }: Contact) => {
    // Read when the items are built, without subscribing, as only the actions are needed.
    const { pinContact, archiveContact } = useContacts.getState();
    return [
      {
        key: "pin",
        icon: <Icon name="Pin" size={20} color={t.text} />,
        label: translate(pinned ? "home.unpin" : "home.pin"),
        // Sends the opposite of the current value, so a contact with pinned undefined gets true.
        onPress: () => void pinContact(orvelId, !pinned),
      },
      {
        key: "archive",
        icon: <Icon name="Archive" size={20} color={t.text} />,
        label: translate(archived ? "home.unarchive" : "home.archive"),
        onPress: () => void archiveContact(orvelId, !archived),
      },
      {
        key: "clear",
        icon: <Icon name="Eraser" size={20} color={t.text} />,
        label: translate("home.deleteMessages"),
        // Clears the messages by way of the message store; the item below uses deleteChat for the
        // chat itself. Both catch a rejection, as nobody awaits the result.
        onPress: () =>
          confirm(
            "home.deleteMessages",
            "home.deleteMessagesConfirm",
            name,
            () => void useMessages.getState().clearChat(orvelId).catch(tellFailure),
          ),
      },
      {
        key: "delete",
        icon: <Icon name="Trash" size={20} color={t.danger} />,
        label: translate("home.deleteChat"),
        danger: true,
        onPress: () =>
          confirm(
            "home.deleteChat",
            "home.deleteChatConfirm",
            name,
            () => void deleteChat(orvelId).catch(tellFailure),
          ),
      },
    ];
  };

  const menu = (
    <FloatingMenu
      t={t}
      visible={contact !== null}
      onClose={close}
      title={contact?.name}
      subtitle={contact?.orvelId}
      items={contact ? itemsFor(contact) : []}
    />
  );
  // The caller has to render menu somewhere, and calls open with the contact of the row.
  return { menu, open: setContact };
}
