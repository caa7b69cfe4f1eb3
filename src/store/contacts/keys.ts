import { keyMatchesOrvelId } from "@/crypto/orvelId";
import { deleteContactRatchetSession, guardProfile } from "@/db/local";
import { hook } from "@/runtime/hook";
import { translate } from "@/runtime/services";
import type { Contact } from "@/types/contact";
import { without } from "@/utils/without";
import { WordedError } from "@/utils/wordedError";
import { isDuress, rememberShownData } from "../shownData";
import { lookupContact } from "./directory";
import type { ActionsCreator } from "./state";

/** Contacts whose key is another at their relay than the stored one. */
export interface KeyActions {
  /** Asks the contact's relay. Gives the changed key, if there is one; fails without an answer. */
  checkKey(orvelId: string): Promise<string | null>;
  /** To be called with what any look-up gave. */
  noteDirectoryKey(orvelId: string, publicKeyB64: string, signingPublicKeyB64?: string): void;
  /**
   * Takes the new key, which the user trusts, and drops what was made with the old one. Null when
   * there is no such contact.
   */
  confirmKeyChange(orvelId: string, publicKeyB64: string): Promise<Contact | null>;
}

/** Deletes the session with a peer while nobody else works with it. */
export const dropSession = hook<(orvelId: string) => Promise<void>>(deleteContactRatchetSession);

export const keyActions: ActionsCreator<KeyActions> = (set, get) => {
  const keepChangedKey = (orvelId: string, key: string | null) =>
    set(({ changedKeys }) => ({
      changedKeys: key ? { ...changedKeys, [orvelId]: key } : without(changedKeys, orvelId),
    }));

  return {
    checkKey: async (orvelId) => {
      const contact = get().get(orvelId);
      if (!contact || isDuress()) return null;
      const checkProfile = guardProfile();
      const { publicKey, signingPublicKey } = await lookupContact(contact);
      checkProfile();
      get().noteDirectoryKey(orvelId, publicKey, signingPublicKey);
      return get().changedKeys[orvelId] ?? null;
    },

    noteDirectoryKey: (orvelId, publicKeyB64, signingPublicKeyB64) => {
      const contact = get().get(orvelId);
      const stored = contact?.publicKeyB64;
      if (signingPublicKeyB64 && signingPublicKeyB64 !== contact?.signingPublicKeyB64) {
        set(({ otherSigningKeys }) => ({
          otherSigningKeys: { ...otherSigningKeys, [orvelId]: signingPublicKeyB64 },
        }));
      }
      const changed = stored && stored !== publicKeyB64 ? publicKeyB64 : null;
      if (changed !== (get().changedKeys[orvelId] ?? null)) keepChangedKey(orvelId, changed);
    },

    confirmKeyChange: async (orvelId, publicKeyB64) => {
      if (!keyMatchesOrvelId(publicKeyB64, orvelId)) {
        throw new WordedError(translate("addContact.wrongKey"));
      }
      const isStillShown = rememberShownData();
      let isNewKey = false;
      const contact = await get().changeContact(orvelId, (old) => {
        isNewKey = old.publicKeyB64 !== publicKeyB64;
        const signingPublicKeyB64 = isNewKey ? undefined : old.signingPublicKeyB64;
        return { publicKeyB64, signingPublicKeyB64, verified: true, addedAt: Date.now() };
      });
      if (!contact) return null;
      if (isNewKey && !isDuress()) await dropSession(orvelId);
      if (isStillShown()) {
        get().moveToFront(contact);
        keepChangedKey(orvelId, null);
      }
      return contact;
    },
  };
};
