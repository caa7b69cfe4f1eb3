import { keyMatchesOrvelId, normalizeOrvelId } from "@/crypto/orvelId";
import { getContact, getRemovedContact, guardProfile, setSessionAside } from "@/db/local";
import type { ParsedIdentityQR } from "@/net/inviteLinks";
import { getContactMailboxRoot, setContactMailboxRoot } from "@/net/mailboxId";
import { saveToldMailboxes } from "@/net/mailboxList";
import { canonicalRelay, type RelayRef } from "@/net/relay";
import { relayNow } from "@/net/relayClock";
import { hook } from "@/runtime/hook";
import { translate } from "@/runtime/services";
import type { Contact } from "@/types/contact";
import { inTurn } from "@/utils/inTurn";
import { locks } from "@/utils/locks";
import { WordedError } from "@/utils/wordedError";
import { isDuress } from "../shownData";
import { isBackOnOfficial, lookupContact, lookupNewcomer } from "./directory";
import { type ActionsCreator, isRemovedAndBlocked } from "./state";

export type AddFromQrResult =
  | { kind: "added" | "already_exists"; contact: Contact }
  /** The contact is stored with another key, and stays as it is. */
  | { kind: "mitm_detected"; contact: Contact; oldKey: string; newKey: string };

/** Their failures are texts for the user. */
export interface NewcomerActions {
  /**
   * `pending`: someone unknown has written. `isWanted` is asked about a new contact before it is
   * stored; the call fails for one that isn't.
   */
  addByOrvelId(
    orvelId: string,
    nickname?: string | null,
    options?: {
      pending?: boolean;
      /** Known only from a group. */
      hidden?: boolean;
      relay?: RelayRef | null;
      isWanted?: (contact: Contact) => boolean;
    },
  ): Promise<Contact>;
  /** The camera has read the key from the other's phone, which verifies them. */
  addFromQR(
    orvelId: string,
    publicKeyB64: string,
    nickname?: string | null,
    relay?: RelayRef | null,
    mailboxRootB64?: string | null,
  ): Promise<AddFromQrResult>;
  /** The same for a link, which verifies nobody: it may come from anyone. */
  addFromLink(link: ParsedIdentityQR, nickname?: string | null): Promise<AddFromQrResult>;
  /** A QR code has none. Asks the contact's relay, and fails without an answer. */
  fillSigningKey(contact: Contact): Promise<void>;
}

/** Of the active identity. */
export const ownOrvelId = hook<() => string | null>(() => null);

function refuseToAdd(orvelId: string): void {
  if (normalizeOrvelId(ownOrvelId() ?? "") === orvelId) {
    throw new WordedError(translate("addContact.ownId"));
  }
  if (isDuress()) throw new WordedError(translate("addContact.notInThisMode"));
}

/**
 * The relay that a contact has left for the official one, if any. Asked where somebody is added once more by
 * what names no relay: that may also be from before a move.
 */
async function relayLeftBy(contact: Contact | null): Promise<string | null> {
  const checkProfile = guardProfile();
  const isBack = contact !== null && (await isBackOnOfficial(contact));
  checkProfile();
  return (isBack && contact?.relayOnion) || null;
}

/** What it changes of a contact that the user adds it once more. */
function revival(contact: Contact, leftRelay: string | null): Partial<Contact> {
  const address = leftRelay && contact.relayOnion === leftRelay ? { relayOnion: null } : {};
  if (isRemovedAndBlocked(contact)) {
    return { ...address, pending: false, blocked: false, hidden: false };
  }
  return contact.pending ? { ...address, pending: false, hidden: false } : address;
}

/** Relay time is known that well, and the peer may say more at once. */
const MAX_ERROR_MS = 30_000;

/**
 * As a code tells it, whatever a lost phone has sent before; where that is being read, it comes first. Who
 * reads the code of a known contact again does so because one of the two phones no longer understands the
 * other: then it takes a new session, and the mailboxes told last may be nobody's.
 */
async function keepMailboxRoot(orvelId: string, rootB64: string): Promise<void> {
  const checkProfile = guardProfile();
  const keep = async () => {
    checkProfile();
    await saveToldMailboxes(orvelId, { at: relayNow() - MAX_ERROR_MS, list: null });
    await setContactMailboxRoot(orvelId, rootB64);
  };
  if ((await getContactMailboxRoot(orvelId)) === null) return keep();
  await inTurn(locks.sessionWith(orvelId), async () => {
    await keep();
    checkProfile();
    await setSessionAside(orvelId);
  });
}

function makeContact(
  fields: Pick<Contact, "orvelId" | "publicKeyB64" | "verified" | "relayOnion"> & Partial<Contact>,
  givenNickname: string | null | undefined,
): Contact {
  const nickname = givenNickname?.trim() || null;
  return {
    ...fields,
    name: nickname ?? fields.orvelId,
    profileName: fields.orvelId,
    nickname,
    addedAt: Date.now(),
    profile: "personal",
  };
}

export const newcomerActions: ActionsCreator<NewcomerActions> = (set, get) => {
  async function fillSigningKey(contact: Contact): Promise<void> {
    const checkProfile = guardProfile();
    const { publicKey, signingPublicKey } = await lookupContact(contact);
    checkProfile();
    if (!signingPublicKey) return;
    await get().changeContact(contact.orvelId, ({ publicKeyB64, signingPublicKeyB64 }) =>
      publicKeyB64 === publicKey && !signingPublicKeyB64
        ? { signingPublicKeyB64: signingPublicKey }
        : {},
    );
  }

  async function addWithKey(
    { orvelId: typedId, publicKeyB64, relay, mailboxRootB64 }: ParsedIdentityQR,
    nickname: string | null | undefined,
    { isSeen }: { isSeen: boolean },
  ): Promise<AddFromQrResult> {
    set({ error: null });
    const orvelId = normalizeOrvelId(typedId);
    refuseToAdd(orvelId);
    if (!keyMatchesOrvelId(publicKeyB64, orvelId)) {
      throw new WordedError(translate("addContact.wrongKey"));
    }

    const relayOnion = canonicalRelay(relay)?.onion ?? null;
    // A link that names no relay may be from before a move; the other's own phone is up to date.
    const isUpToDate = isSeen || mailboxRootB64 !== null;
    const stored = await getContact(orvelId);
    if (stored && stored.publicKeyB64 !== publicKeyB64) {
      const { publicKeyB64: oldKey } = stored;
      return { kind: "mitm_detected", contact: stored, oldKey, newKey: publicKeyB64 };
    }
    // First: on another relay, who has no such root can't be written to.
    if (mailboxRootB64) await keepMailboxRoot(orvelId, mailboxRootB64);
    if (stored) {
      const leftRelay = isUpToDate ? null : await relayLeftBy(stored);
      const changed = await get().changeContact(orvelId, (known) => ({
        ...revival(known, leftRelay),
        ...(isSeen && { verified: true }),
        ...(isUpToDate && { relayOnion }),
      }));
      return { kind: "already_exists", contact: changed ?? stored };
    }
    const told = isUpToDate ? null : await getRemovedContact(orvelId);
    const facts = { orvelId, publicKeyB64, verified: isSeen };
    const contact = makeContact({ ...facts, relayOnion: told?.relayOnion ?? relayOnion }, nickname);
    if (!(await get().addContact(contact))) {
      return addWithKey({ orvelId, publicKeyB64, relay, mailboxRootB64 }, nickname, { isSeen });
    }
    void fillSigningKey(contact).catch(() => {});
    return { kind: "added", contact };
  }

  return {
    fillSigningKey,

    addByOrvelId: async (typedId, nickname, options = {}) => {
      const { pending = false, hidden = false, relay: given, isWanted } = options;
      set({ error: null });
      const orvelId = normalizeOrvelId(typedId);
      refuseToAdd(orvelId);
      const isAskedFor = !pending && !hidden && !given;
      const leftRelay = isAskedFor ? await relayLeftBy(await getContact(orvelId)) : null;
      const takeKnown = () =>
        get().changeContact(orvelId, (known) => (pending ? {} : revival(known, leftRelay)));
      const known = await takeKnown();
      if (known) return known;

      const checkProfile = guardProfile();
      const { record, relay } = await lookupNewcomer(orvelId, given, !pending);
      checkProfile();
      if (!keyMatchesOrvelId(record.publicKey, orvelId)) {
        throw new WordedError(translate("addContact.wrongDirectoryKey", { id: orvelId }));
      }
      const contact = makeContact(
        {
          orvelId,
          publicKeyB64: record.publicKey,
          signingPublicKeyB64: record.signingPublicKey || undefined,
          verified: false,
          pending,
          hidden,
          relayOnion: relay?.onion ?? null,
        },
        nickname,
      );
      if (isWanted?.(contact) === false) throw new Error("unwanted");
      if (await get().addContact(contact)) return contact;
      return (await takeKnown()) ?? contact; // added by someone else during the look-up
    },

    addFromQR: (orvelId, publicKeyB64, nickname, relay = null, mailboxRootB64 = null) =>
      addWithKey({ orvelId, publicKeyB64, relay, mailboxRootB64 }, nickname, { isSeen: true }),

    addFromLink: (link, nickname) => addWithKey(link, nickname, { isSeen: false }),
  };
};
