/*
 * Draws the rows for blocking, reporting and removing a contact. A press only opens an alert, and
 * the work is done by the handlers of the alert's buttons. Blocking and unblocking go to the
 * contacts store, a report blocks first and then opens a mail, and removal is handed to the
 * caller. Failed store writes are swallowed, and the rows take the blocked state from the contact
 * prop alone.
 */
import { useTranslation } from "react-i18next";
import { Icon } from "@/components/Icon";
import { Row } from "@/components/Row";
import { type AlertButton, themedAlert } from "@/components/themedAlert";
import { useContacts } from "@/store/contacts";
import { rememberShownData } from "@/store/shownData";
import { useTheme } from "@/theme";
import type { Contact } from "@/types/contact";
import { reportByMail } from "./reportByMail";

interface FarewellRowsProps {
  contact: Contact;
  /**
   * True asks for the contact to be blocked as well as removed.
   */
  onRemove: (block: boolean) => void;
}

/** Block, report, remove: nothing happens without a question. */
export function FarewellRows({ contact, onRemove }: FarewellRowsProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { orvelId, name, blocked = false } = contact;
  // Only the action is taken from the store, without a subscription; a new blocked state arrives
  // with the contact.
  const { setBlocked } = useContacts.getState();
  const cancel: AlertButton = { text: translate("common.cancel"), style: "cancel" };

  const block = () =>
    themedAlert(translate("contactDetail.block"), translate("contactDetail.blockDesc"), [
      cancel,
      {
        text: translate("contactDetail.block"),
        style: "destructive",
        onPress: () => void setBlocked(orvelId, true).catch(() => {}),
      },
    ]);
  const unblock = () =>
    themedAlert(translate("contactDetail.unblock"), translate("blocked.unblockTitle", { name }), [
      cancel,
      {
        text: translate("contactDetail.unblock"),
        onPress: () => void setBlocked(orvelId, false).catch(() => {}),
      },
    ]);
  const report = () =>
    themedAlert(
      translate("contactDetail.reportTitle"),
      translate("contactDetail.reportDesc", { name }),
      [
        cancel,
        {
          text: translate("contactDetail.report"),
          style: "destructive",
          onPress: () => {
            // Called at the press, before the block is written, so that it refers to what was
            // shown when the user decided. The function it returns goes on to openOtherApp, which
            // runs only after the wait for the store.
            const isStillShown = rememberShownData();
            // Blocking comes first: if it fails, no mail is opened, because reportByMail counts on
            // the contact being blocked by then.
            void setBlocked(orvelId, true)
              .then(() => reportByMail(contact, isStillShown))
              .catch(() => {});
          },
        },
      ],
    );
  const remove = () => {
    const title = translate("contactDetail.removeTitle");
    // Makes a removal button; its flag reaches onRemove unchanged.
    const button = (key: string, alsoBlock: boolean): AlertButton => ({
      text: translate(key),
      style: "destructive",
      onPress: () => onRemove(alsoBlock),
    });
    // Somebody already blocked gets a single removal button, which passes true so that the removal
    // asks for the block as well. Everybody else chooses between removing alone (false) and
    // removing with a block (true).
    if (blocked) {
      return themedAlert(title, translate("contactDetail.removeDescBlocked", { name }), [
        cancel,
        button("contactDetail.removeBtn", true),
      ]);
    }
    themedAlert(title, translate("contactDetail.removeDesc", { name }), [
      button("contactDetail.removeBtn", false),
      button("contactDetail.removeAndBlockBtn", true),
      cancel,
    ]);
  };
  return (
    <>
      <Row
        t={t}
        danger
        icon={<Icon name="Ban" color={t.danger} />}
        label={translate(blocked ? "contactDetail.unblock" : "contactDetail.block")}
        sub={blocked ? undefined : translate("contactDetail.blockDesc")}
        onPress={blocked ? unblock : block}
      />
      <Row
        t={t}
        danger
        icon={<Icon name="Flag" color={t.danger} />}
        label={translate("contactDetail.report")}
        sub={translate("contactDetail.reportSub")}
        onPress={report}
      />
      <Row
        t={t}
        danger
        noBorder
        icon={<Icon name="Trash" color={t.danger} />}
        label={translate("contactDetail.removeContact")}
        onPress={remove}
      />
    </>
  );
}
