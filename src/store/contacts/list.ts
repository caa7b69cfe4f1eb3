import { getOrCreateDecoyBlob } from "@/db/decoyData";
import { deleteContact, getContact, loadContacts, saveContact } from "@/db/local";
import { dismissNotificationsFrom } from "@/runtime/services";
import type { Contact } from "@/types/contact";
import { sameCaps } from "@/utils/caps";
import { inTurn } from "@/utils/inTurn";
import { locks } from "@/utils/locks";
import { messageOf } from "@/utils/messageOf";
import { ifStillShown, isDuress, rememberShownData, storeThenShow } from "../shownData";
import { changeRemoved, withKeptKey } from "./removed";
import type { ActionsCreator } from "./state";

/** The list and the rows behind it. Everything that changes a contact goes through here. */
export interface ListActions {
  hydrate(): Promise<void>;
  /** From memory. `findContact` also asks the database. */
  get(orvelId: string): Contact | undefined;
  /**
   * Stores a new contact and puts it in front. False, and no change, when there is one. Fails in
   * duress mode.
   */
  addContact(contact: Contact): Promise<boolean>;
  /**
   * Changes made at the same moment follow one another. Null when there is no such contact; of one
   * that was removed, what is kept changes all the same.
   */
  changeContact(
    orvelId: string,
    change: (contact: Contact) => Partial<Contact>,
  ): Promise<Contact | null>;
  moveToFront(contact: Contact): void;
  /** Only what it takes to understand them, if they write again, is kept. */
  forgetContact(orvelId: string): Promise<void>;
}

export const inContactsTurn = <T>(orvelId: string, work: () => Promise<T>): Promise<T> =>
  inTurn(locks.contact(orvelId), ifStillShown(work));

const isSameValue = (a: unknown, b: unknown): boolean =>
  Array.isArray(a) && Array.isArray(b) ? sameCaps(a, b) : (a ?? null) === (b ?? null);

const hasFields = (contact: Contact, fields: Partial<Contact>): boolean =>
  Object.entries(fields).every(([key, value]) => isSameValue(contact[key as keyof Contact], value));

/** Contacts that are as they were stay the same objects, and aren't drawn anew. */
function keepSame(before: readonly Contact[], now: readonly Contact[]): Contact[] {
  const shown = new Map(before.map((contact) => [contact.orvelId, contact]));
  return now.map((contact) => {
    const old = shown.get(contact.orvelId);
    return old && hasFields(old, contact) ? old : contact;
  });
}

async function loadDecoyContacts(): Promise<Contact[]> {
  const { contacts } = await getOrCreateDecoyBlob();
  return contacts.map((contact) => ({ ...contact, profileName: contact.name }));
}

export const listActions: ActionsCreator<ListActions> = (set, get) => ({
  hydrate: async () => {
    if (get().isDecoyLoaded) return;
    set({ loading: true, error: null });
    const isStillShown = rememberShownData();
    const isDecoyLoaded = isDuress();
    try {
      const loaded = await (isDecoyLoaded ? loadDecoyContacts() : loadContacts());
      if (!isStillShown()) return get().hydrate();
      set(({ contacts, ...state }) => ({
        contacts: state.isDecoyLoaded ? contacts : keepSame(contacts, loaded),
        loading: false,
        isLoaded: true,
        isDecoyLoaded,
      }));
    } catch (error) {
      if (!isStillShown()) return get().hydrate();
      set({ loading: false, isLoaded: true, error: messageOf(error) });
    }
  },

  get: (orvelId) => get().contacts.find((contact) => contact.orvelId === orvelId),

  addContact: (contact) =>
    inContactsTurn(contact.orvelId, async () => {
      if (isDuress()) throw new Error("duress_mode");
      const isStillShown = rememberShownData();
      if (await getContact(contact.orvelId)) return false;
      const added = await withKeptKey(contact);
      await saveContact(added);
      if (isStillShown()) get().moveToFront(added);
      return true;
    }),

  changeContact: (orvelId, change) =>
    inContactsTurn(orvelId, async () => {
      const shown = get().get(orvelId);
      if (shown && hasFields(shown, change(shown))) return shown;
      const contact = isDuress() ? shown : await getContact(orvelId);
      if (!contact) {
        if (!isDuress()) await changeRemoved(orvelId, change);
        return null;
      }
      const fields = change(contact);
      const changed = { ...contact, ...fields };
      await storeThenShow(
        async () => hasFields(contact, fields) || saveContact(changed),
        () =>
          set(({ contacts }) => ({
            contacts: contacts.map((other) => (other.orvelId === orvelId ? changed : other)),
          })),
      );
      if (changed.blocked && !contact.blocked) void dismissNotificationsFrom(orvelId);
      return changed;
    }),

  moveToFront: (contact) =>
    set(({ contacts }) => ({
      contacts: [contact, ...contacts.filter(({ orvelId }) => orvelId !== contact.orvelId)],
    })),

  forgetContact: (orvelId) =>
    inContactsTurn(orvelId, () =>
      storeThenShow(
        () => deleteContact(orvelId),
        () =>
          set(({ contacts }) => ({
            contacts: contacts.filter((contact) => contact.orvelId !== orvelId),
          })),
      ),
    ),
});
