import { BACKUP_VERSION } from "@/crypto/backup";
import { exportIdentitySecrets, type Identity } from "@/crypto/identity";
import {
  getAllChatEphemeralTimers,
  loadMembersSince,
  loadPastTexts,
  loadTakenBack,
  loadUnheard,
  type PastText,
  type TakenBack,
} from "@/db/local";
import { describeHome, isForeign } from "@/net/homeRelay";
import { getContactMailboxRoot } from "@/net/mailboxId";
import { takeTurns } from "@/platform/time/takeTurns";
import { userLocale } from "@/runtime/services";
import type { Contact } from "@/types/contact";
import { toB64 } from "@/utils/encoding";
import { useIdentity } from "../identity";
import type { OwnProfile } from "../identity/state";
import { useMessages } from "../messages";
import { defaultsOf } from "../preferenceRows";
import { type Preferences, usePreferences } from "../preferences";
import { isDuress } from "../shownData";
import { chatReader, readPeople } from "./chats";
import {
  type BackupContact,
  type BackupGroup,
  type BackupMessage,
  restorablePreferences,
  toBackupContact,
  toBackupGroup,
  toBackupMessage,
} from "./records";

interface BackupIdentity {
  orvelId: string;
  publicKeyB64: string;
  secretKeyB64: string;
  signingPublicKeyB64: string;
  signingSecretKeyB64: string;
  createdAt: number;
}

export interface BackupPayload {
  v: typeof BACKUP_VERSION;
  createdAt: number;
  identity: BackupIdentity;
  profile: OwnProfile;
  contacts: BackupContact[];
  groups: BackupGroup[];
  preferences: Partial<Preferences>;
  messages: BackupMessage[];
  /** By Orvel ID, of contacts on other relays: nothing else leads to them. */
  mailboxRoots: Record<string, string>;
  /** Of disappearing messages, in seconds, by chat id. */
  timers: Record<string, number>;
  /** By Orvel ID, epoch ms: since when somebody may have missed what was written. */
  unheard: Record<string, number>;
  /** What stays away from a new phone, though friends send it once more. */
  pastTexts: PastText[];
  /** What was deleted for everyone. */
  takenBack: TakenBack[];
  /** The onion address of a relay of the user's own, where the identity lives; null: the official one. */
  homeRelay: string | null;
}

function exportIdentity(identity: Identity): BackupIdentity {
  const { secretKey, signingSecretKey } = exportIdentitySecrets(identity);
  const exported = {
    orvelId: identity.orvelId,
    publicKeyB64: identity.publicKeyB64,
    secretKeyB64: toB64(secretKey),
    signingPublicKeyB64: identity.signingPublicKeyB64,
    signingSecretKeyB64: toB64(signingSecretKey),
    createdAt: identity.createdAt,
  };
  secretKey.fill(0);
  signingSecretKey.fill(0);
  return exported;
}

async function readMailboxRoots(contacts: readonly Contact[]): Promise<Record<string, string>> {
  if (isDuress()) return {};
  const roots: Record<string, string> = {};
  for (const contact of contacts) {
    // Whoever is on another relay is reached by nothing else.
    const isNeeded = contact.relayOnion || isForeign(contact);
    const root = isNeeded ? await getContactMailboxRoot(contact.orvelId) : null;
    if (root) roots[contact.orvelId] = toB64(root);
  }
  return roots;
}

/** All that a backup holds, with the names of the chats that couldn't be read. */
export async function buildPayload(): Promise<{ payload: BackupPayload; unread: string[] }> {
  const { identity, displayName, avatarColor, avatarImage, profileStatus } = useIdentity.getState();
  if (!identity) throw new Error("No identity loaded");
  const { read, finish } = chatReader();
  const preferences = {
    ...restorablePreferences({
      ...usePreferences.getState(),
      ...(isDuress() && defaultsOf("unseen")),
    }),
    language: await userLocale(), // the phone's, where none was chosen
  };
  const exported = exportIdentity(identity);
  const { contacts, groups } = await readPeople();
  const mailboxRoots = await readMailboxRoots(contacts);
  const timers = isDuress()
    ? useMessages.getState().ephemeralTimers
    : await getAllChatEphemeralTimers();
  const membersSince = isDuress() ? null : await loadMembersSince();
  const messages: BackupMessage[] = [];
  const takeTurn = takeTurns();
  for (const chatId of [...contacts.map(({ orvelId }) => orvelId), ...groups.map(({ id }) => id)]) {
    for (const message of await read(chatId)) {
      const record = toBackupMessage(message);
      if (record) messages.push(record);
      await takeTurn();
    }
  }
  return {
    payload: {
      v: BACKUP_VERSION,
      createdAt: Date.now(),
      identity: exported,
      profile: { displayName, avatarColor, avatarImage, profileStatus },
      contacts: contacts.map(toBackupContact),
      groups: groups.map((group) => ({
        ...toBackupGroup(group),
        membersSince: membersSince?.get(group.id),
      })),
      preferences,
      messages,
      mailboxRoots,
      timers,
      unheard: isDuress() ? {} : await loadUnheard(),
      pastTexts: isDuress() ? [] : await loadPastTexts(),
      takenBack: isDuress() ? [] : await loadTakenBack(),
      homeRelay: describeHome().onion,
    },
    unread: finish(),
  };
}
