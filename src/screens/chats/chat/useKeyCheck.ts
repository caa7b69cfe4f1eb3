import { useEffect } from "react";
import { useIsShown } from "@/components/shown";
import { showCriticalSecurityNotification } from "@/notifications/push";
import { useContacts } from "@/store/contacts";
import type { Contact } from "@/types/contact";

/** The key that the contact's relay gives in place of the stored one; null when they are the same. */
export function useKeyCheck({ orvelId, publicKeyB64, name }: Contact): string | null {
  const isShown = useIsShown();
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new stored key is checked anew, a new name isn't
  useEffect(() => {
    if (!isShown) return;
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
  }, [isShown, orvelId, publicKeyB64]);
  return useContacts((s) => s.changedKeys[orvelId] ?? null);
}
