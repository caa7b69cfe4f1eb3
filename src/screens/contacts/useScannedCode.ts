/*
 * Turns texts from a scanner into actions: an identity is added as a contact, a group invite goes
 * to the caller, and the rest end in an alert. Each text enters through onCode, which shuts a gate
 * and lets the kind found by readScannedCode pick the branch. The gate opens again only through
 * goOn, which is called by the alerts' buttons or when an accepted key yields no contact. After
 * onAdded or onGroupInvite it stays shut, as the caller has taken over.
 */
import { useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { themedAlert } from "@/components/themedAlert";
import { useMounted } from "@/components/useMounted";
import { reasonOf } from "@/i18n/reasonOf";
import type { ParsedGroupInvite, ParsedIdentityQR } from "@/net/inviteLinks";
import { type AddFromQrResult, useContacts } from "@/store/contacts";
import type { Contact } from "@/types/contact";
import { addFromCode } from "./adding";
import { readScannedCode } from "./scannedCode";

export interface ScanHandlers {
  /** Also for a contact that the code has verified. */
  onAdded: (contact: Contact) => void;
  onGroupInvite?: (groupId: string, groupName: string, adminId: string) => void;
}

type ChangedKey = Extract<AddFromQrResult, { kind: "mitm_detected" }>;

const SHOWN_KEY_LENGTH = 8;
/**
 * Of "ABCDEFGH12345678" this leaves "12345678"; a key of 8 characters or fewer is shown whole.
 */
const endOf = (key: string) => key.slice(-SHOWN_KEY_LENGTH);

/** Acts on one code at a time. */
export function useScannedCode({ onAdded, onGroupInvite }: ScanHandlers) {
  const { t: translate } = useTranslation();
  const mounted = useMounted();
  /** Until the user has answered, whatever else the camera sees is ignored. */
  const isHandling = useRef(false);
  const [isAdding, setIsAdding] = useState(false);

  const goOn = () => {
    isHandling.current = false;
  };
  /** As the cancel button, "OK" also hears of the back key. */
  const tell = (title: string, message: string) =>
    themedAlert(title, message, [{ text: translate("common.ok"), style: "cancel", onPress: goOn }]);
  // Once the screen has gone, the error is dropped: an alert would turn up over some other screen.
  const tellFailure = (error: unknown) => {
    if (mounted.current) tell(translate("scanQR.addError"), reasonOf(error));
  };

  const acceptKey = async ({ contact, newKey }: ChangedKey) => {
    try {
      const { confirmKeyChange } = useContacts.getState();
      const changed = await confirmKeyChange(contact.orvelId, newKey);
      // Without a contact there is nothing to hand to onAdded, so scanning resumes.
      if (changed) onAdded(changed);
      else goOn();
    } catch (error) {
      tellFailure(error);
    }
  };
  const askAboutKey = (result: ChangedKey) => {
    const keys = { oldKey: endOf(result.oldKey), newKey: endOf(result.newKey) };
    themedAlert(translate("scanQR.mitmTitle"), translate("scanQR.mitmDesc", keys), [
      { text: translate("scanQR.acceptNewKey"), onPress: () => void acceptKey(result) },
      { text: translate("common.cancel"), style: "cancel", onPress: goOn },
    ]);
  };

  const add = async (link: ParsedIdentityQR) => {
    setIsAdding(true);
    try {
      const result = await addFromCode(link, null);
      // The screen may have closed during the wait. Then neither the question about the key nor
      // onAdded may follow, though what addFromCode has done isn't undone.
      if (!mounted.current) return;
      if (result.kind === "mitm_detected") askAboutKey(result);
      else onAdded(result.contact);
    } catch (error) {
      tellFailure(error);
    } finally {
      setIsAdding(false);
    }
  };

  const join = ({ groupId, groupName, adminId }: ParsedGroupInvite) => {
    // The gate stays shut here, so the same code in the next camera frame doesn't call the handler
    // again.
    if (onGroupInvite) return onGroupInvite(groupId, groupName, adminId);
    tell(
      translate("scanQR.groupInviteWrongContextTitle"),
      translate("scanQR.groupInviteWrongContextDesc"),
    );
  };

  const onCode = (text: string) => {
    if (isHandling.current) return;
    // A ref changes at once. State would still hold the old value if a second frame came before
    // the next render, and the code would be handled twice.
    isHandling.current = true;
    const code = readScannedCode(text);
    switch (code.kind) {
      case "identity":
        return void add(code.link);
      case "group":
        return join(code.invite);
      case "unsupportedRelay":
        return tell(
          translate("addContact.relayUnsupportedTitle"),
          translate("addContact.relayUnsupportedDesc"),
        );
      // A bare Orvel ID ends here too: addFromCode takes a parsed identity link, which an ID alone
      // is not.
      default:
        return tell(translate("scanQR.invalidTitle"), translate("scanQR.invalidDesc"));
    }
  };
  return { onCode, isAdding };
}
