/*
 * Turns an opened backup into rows for the database and items for the other storage, without
 * writing either. Each record goes through a converter that gives null for what can't be used, and
 * those nulls are filtered out, so one bad record costs only itself. What this phone already
 * knows, such as groups left since or the present picture, counts only while the profile belongs
 * to the same identity.
 */
import type { OpenedBackup } from "@/crypto/backup";
import { countAtLeaving, type RestoredGroup, type RestoredRows } from "@/db/local";
import { takeTurns } from "@/platform/time/takeTurns";
import { translate } from "@/runtime/services";
import type { Contact } from "@/types/contact";
import type { Group } from "@/types/group";
import type { KeptMessage } from "@/types/message";
import { isRecord, isText } from "@/utils/json";
import { countOf } from "../groups/roster";
import { useIdentity } from "../identity";
import { DEFAULT_AVATAR_COLOR } from "../identity/state";
import {
  findPicture,
  textOr,
  timeOr,
  toContact,
  toGroup,
  toMessage,
  toPastText,
  toTakenBack,
  toTimers,
  toUnheard,
} from "./fromRecords";
import type { RestoredItems } from "./restoredItems";

/** What belonged to the identity of a backup, by where it is stored. */
export interface Belongings {
  rows: RestoredRows;
  items: Omit<RestoredItems, "secrets" | "restored">;
}

export const NO_BELONGINGS: Belongings = {
  rows: {
    contacts: [],
    groups: [],
    messages: [],
    timers: {},
    unheard: {},
    pastTexts: [],
    takenBack: [],
  },
  items: { look: null, profileStatus: null, preferences: null, mailboxRoots: {} },
};

const isThere = <T>(value: T | null): value is T => value !== null;
/**
 * A field that is missing or of another shape counts as empty, so a backup without it can still be
 * read.
 */
const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

/** `isOther`: what the profile has by now is another identity's. */
export async function readBelongings(
  backup: OpenedBackup,
  ownId: string,
  isOther: boolean,
): Promise<Belongings> {
  // Converted before the rest, because the mailbox roots are kept only for contacts that passed.
  const contacts = backup.contacts.map(toContact).filter(isThere);
  // For the home relay, null and undefined differ: null is what the backup itself says, undefined
  // means that it holds nothing readable.
  return {
    rows: {
      contacts,
      groups: await readGroups(backup, ownId, isOther),
      messages: await readMessages(backup),
      timers: toTimers(backup.timers),
      unheard: toUnheard(backup.unheard),
      pastTexts: listOf(backup.pastTexts).map(toPastText).filter(isThere),
      takenBack: listOf(backup.takenBack).map(toTakenBack).filter(isThere),
    },
    items: {
      ...(await readProfile(backup, isOther)),
      preferences: backup.preferences,
      mailboxRoots: readMailboxRoots(backup, contacts),
      homeRelay: backup.homeRelay === null ? null : textOr(backup.homeRelay, undefined),
    },
  };
}

/**
 * Compares the roster count noted at leaving with the one in the backup. Left at 3, a backup with
 * 3 or less is from before and the group stays away; one with 4 knows of a later change, so the
 * group comes back. Without a note the user hasn't left.
 */
async function hasLeft(group: Group, ownId: string): Promise<boolean> {
  const countWhenLeft = await countAtLeaving(group.id, group.adminId ?? "");
  return countWhenLeft !== null && countOf(group, ownId) <= countWhenLeft;
}

/** But for those that the user has left since. */
async function readGroups(
  { groups }: OpenedBackup,
  ownId: string,
  isOther: boolean,
): Promise<RestoredGroup[]> {
  const known = await Promise.all(listOf(groups).map(toGroup));
  const restored: RestoredGroup[] = [];
  for (const group of known.filter(isThere)) {
    // Under another identity, the notes about leaving aren't this user's and aren't asked.
    if (!isOther && (await hasLeft(group, ownId))) continue;
    // A backup doesn't say who was removed, and nobody would read what they write.
    restored.push(group.members.includes(ownId) ? group : { ...group, removed: true });
  }
  return restored;
}

async function readMessages({ messages, createdAt }: OpenedBackup): Promise<KeptMessage[]> {
  const note = translate("backup.attachmentNotIncluded");
  // Upper bound for the messages' dates; a backup without a readable date counts as made now.
  const backupAt = timeOr(createdAt, Date.now());
  const restored: KeptMessage[] = [];
  const takeTurn = takeTurns();
  for (const record of listOf(messages)) {
    const message = toMessage(record, note, backupAt);
    if (message) restored.push(message);
    // Awaited after each record, unusable ones too, so that a long history doesn't hold up
    // everything else.
    await takeTurn();
  }
  return restored;
}

async function readProfile(
  { profile }: OpenedBackup,
  isOther: boolean,
): Promise<Pick<RestoredItems, "look" | "profileStatus" | "avatarImage">> {
  // Leaves avatarImage out altogether, whereas a readable profile without a usable picture gives
  // the present one or null.
  if (!isRecord(profile)) return { look: null, profileStatus: null };
  const { displayName, avatarColor, profileStatus } = profile;
  // Stands in when the backup's picture is no longer on this phone; another identity's picture
  // must not be taken over.
  const present = isOther ? null : useIdentity.getState().avatarImage;
  return {
    look: isText(displayName)
      ? { displayName, avatarColor: textOr(avatarColor, DEFAULT_AVATAR_COLOR) }
      : null,
    profileStatus: textOr(profileStatus, null),
    avatarImage: (await findPicture(profile.avatarImage)) ?? present,
  };
}

function readMailboxRoots(
  { mailboxRoots }: OpenedBackup,
  contacts: readonly Contact[],
): Record<string, string> {
  const roots = isRecord(mailboxRoots) ? mailboxRoots : {};
  const known: Record<string, string> = {};
  // Goes by the contacts, not by the file's keys, so a root for somebody who was dropped or never
  // was a contact is left behind.
  for (const { orvelId } of contacts) {
    const root = roots[orvelId];
    if (isText(root)) known[orvelId] = root;
  }
  return known;
}
