import { useEffect } from "react";
import { useIsShown } from "@/components/shown";
import { isForeign } from "@/net/homeRelay";
import { showCriticalSecurityNotification } from "@/notifications/push";
import { isAccepted, useContacts } from "@/store/contacts";
import type { Contact } from "@/types/contact";

/** Strangers and people who are blocked may have a relay of their own, which would tell them who reads. */
const mayAskRelayOf = (contact: Contact): boolean =>
  isAccepted(contact) || !contact.relayOnion || !isForeign(contact);

/** The key that the contact's relay gives in place of the stored one; null when they are the same. */
export function useKeyCheck(contact: Contact): string | null {
  const { orvelId, publicKeyB64, name } = contact;
  const isShown = useIsShown();
  const mayAsk = mayAskRelayOf(contact);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new stored key is checked anew, a new name isn't
  useEffect(() => {
    if (!isShown || !mayAsk) return;
    let isWanted = true;
    useContacts
      .getState()
      .checkKey(orvelId)
      .then(
        (changed) => {
          if (changed && isWanted) void showCriticalSecurityNotification("key_changed", name);
        },
        () => {}, // no answer says nothing about the key
      );
    return () => {
      isWanted = false;
    };
  }, [isShown, mayAsk, orvelId, publicKeyB64]);
  return useContacts((s) => s.changedKeys[orvelId] ?? null);
}
