/*
 * Turns the first code that is read into one outcome: a contact added, a group invitation handed
 * on, or an alert. `onCode` lets a single text through to `add`, which branches on the kind of
 * code. Success ends in `finish`, trouble in `endWith`, and a key mismatch in `warn`, whose button
 * may lead to `trust`. Once the page is gone, `finish` and `endWith` do nothing.
 */
import { useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { type AlertButton, themedAlert } from "@/components/themedAlert";
import { useMounted } from "@/components/useMounted";
import { reasonOf } from "@/i18n/reasonOf";
import type { ParsedGroupInvite, ParsedIdentityQR } from "@/net/inviteLinks";
import { useContacts } from "@/store/contacts";
import type { Contact } from "@/types/contact";
import { addById, addFromCode } from "../adding";
import { readScannedCode } from "../scannedCode";

export interface ScannedPersonHandlers {
  /** Comes before every alert: none is answered by a camera. */
  onEnd: () => void;
  onAdded: (contact: Contact) => void;
  /** People look here for a scanner, whatever the code. */
  onGroupInvite: (invite: ParsedGroupInvite) => void;
}

/** Adds whoever the first code names. */
export function useScannedPerson({ onEnd, onAdded, onGroupInvite }: ScannedPersonHandlers) {
  const { t: translate } = useTranslation();
  const mounted = useMounted();
  // A ref holds its new value at once, so a second report of a code before the next render is
  // turned away too. It is never reset: another scan needs a new mount.
  const hasRead = useRef(false);
  const [isAdding, setIsAdding] = useState(false);

  const endWith = (title: string, message: string, buttons?: AlertButton[]) => {
    if (!mounted.current) return;
    onEnd();
    themedAlert(title, message, buttons);
  };
  const finish = (contact: Contact) => {
    if (mounted.current) onAdded(contact);
  };

  // Runs after `onEnd`, when the page may be unmounted, so it calls `onAdded` and the alert
  // directly; `finish` and `endWith` would drop them.
  const trust = async (link: ParsedIdentityQR) => {
    try {
      // The new key has to be confirmed before the same code is added again, or the adding would
      // meet the old key once more.
      await useContacts.getState().confirmKeyChange(link.orvelId, link.publicKeyB64);
      onAdded((await addFromCode(link, "")).contact);
    } catch (error) {
      themedAlert(translate("common.error"), reasonOf(error));
    }
  };
  const warn = (link: ParsedIdentityQR) =>
    endWith(
      translate("addContact.mitmTitle"),
      translate("addContact.mitmDesc", { id: link.orvelId }),
      [
        { text: translate("common.cancel"), style: "cancel" },
        {
          text: translate("addContact.trustQR"),
          style: "destructive",
          onPress: () => void trust(link),
        },
      ],
    );

  const add = async (text: string): Promise<void> => {
    const code = readScannedCode(text);
    switch (code.kind) {
      case "orvelId":
        return finish(await addById(code.orvelId, ""));
      case "identity": {
        // A mismatch is a result and not an exception, so it must be sorted out before `finish`
        // reports success.
        const { kind, contact } = await addFromCode(code.link, "");
        return kind === "mitm_detected" ? warn(code.link) : finish(contact);
      }
      case "group":
        return onGroupInvite(code.invite);
      case "unsupportedRelay":
        return endWith(
          translate("addContact.relayUnsupportedTitle"),
          translate("addContact.relayUnsupportedDesc"),
        );
      default:
        return endWith(
          translate("addContact.invalidQrTitle"),
          translate("addContact.invalidQrDesc"),
        );
    }
  };

  const onCode = (text: string) => {
    if (hasRead.current) return;
    hasRead.current = true;
    setIsAdding(true);
    // A failure in any branch of `add` lands here, so none needs a catch of its own.
    add(text).catch((error) => endWith(translate("common.error"), reasonOf(error)));
  };
  return { onCode, isAdding };
}
