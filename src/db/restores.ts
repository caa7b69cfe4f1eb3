import type { StoredIdentity } from "@/crypto/identity";
import type { Contact } from "@/types/contact";
import type { KeptMessage } from "@/types/message";
import { isText, parseList } from "@/utils/json";
import { getActiveDbSlot } from "@/utils/slots";
import { inTransaction } from "./connection/transaction";
import { addMissingContacts } from "./contacts";
import { guardProfile, withDb } from "./core";
import { addMissingGroups, type RestoredGroup } from "./groups";
import { writeIdentityRow } from "./identityRows";
import { addMissingTimers } from "./messages/chatState";
import { showChats } from "./messages/hiddenChats";
import { addPastTexts, type PastText } from "./messages/pastTexts";
import { addTakenBack, type TakenBack } from "./messages/takenBack";
import { noteRestored } from "./messages/textGaps";
import { addMissingMessages } from "./messages/wholeChats";
import { replaceRow } from "./rows";
import { writeUnheard } from "./sessions/unheard";

/**
 * An identity that comes back, with what belonged to it: all of it or nothing, wherever the phone
 * dies, or the next person would have this one's contacts and texts. The key store has no
 * transactions, so what belongs there waits beside the rows until it has been stored.
 */

export interface RestoredRows {
  contacts: readonly Contact[];
  groups: readonly RestoredGroup[];
  messages: readonly KeptMessage[];
  /** In seconds, by chat id. */
  timers: Readonly<Record<string, number>>;
  /** Who may have missed what was written since, epoch ms, by Orvel ID. */
  unheard: Readonly<Record<string, number>>;
  pastTexts: readonly PastText[];
  takenBack: readonly TakenBack[];
}

/** What is left to do once the rows are there. */
interface UnfinishedRestore {
  /** The Orvel IDs of those that were written: they don't know this phone yet. */
  contacts: string[];
  /** For the key store, in a text; null when they have been stored. */
  items: string | null;
}

/**
 * Into the active profile, whose own rows stay. `identity` is null where it has that one already. `backupAt`:
 * when the backup was made, epoch ms.
 */
export function saveRestored(
  identity: StoredIdentity | null,
  { contacts, groups, messages, timers, unheard, pastTexts, takenBack }: RestoredRows,
  items: string,
  backupAt: number | null = null,
): Promise<void> {
  const slot = getActiveDbSlot();
  const checkProfile = guardProfile();
  return withDb((db) =>
    inTransaction(db, async () => {
      if (identity) await writeIdentityRow(db, slot, identity); // what was another one's goes first
      const written = await addMissingContacts(db, contacts);
      await addMissingGroups(db, groups);
      const chats = await db.all<{ id: string }>(
        `SELECT orvel_id AS id FROM contacts WHERE NOT (blocked = 1 AND hidden = 1)
         UNION SELECT id FROM groups`,
      );
      // Nobody could open, or delete, the others: of people who were removed and blocked, too.
      const ids = new Set(chats.map(({ id }) => id));
      const filled = await addMissingMessages(
        db,
        messages.filter(({ chatId }) => ids.has(chatId)),
      );
      await showChats(db, filled);
      await addMissingTimers(
        db,
        Object.fromEntries(Object.entries(timers).filter(([chatId]) => ids.has(chatId))),
      );
      for (const [peerId, since] of Object.entries(unheard)) {
        const isKnown = ids.has(peerId) && !written.includes(peerId);
        if (!isKnown) await writeUnheard(db, peerId, since);
      }
      if (backupAt !== null) await noteRestored(db, backupAt);
      await addPastTexts(db, pastTexts, backupAt ?? Date.now());
      await addTakenBack(db, takenBack);
      const left = { slot, contacts: JSON.stringify(written), items };
      await replaceRow(db, "unfinished_restores", left);
      checkProfile();
    }),
  );
}

/** Null when nothing is left. */
export const loadUnfinishedRestore = (): Promise<UnfinishedRestore | null> =>
  withDb(async (db) => {
    const row = await db.first<{ contacts: string; items: string | null }>(
      "SELECT contacts, items FROM unfinished_restores",
    );
    return row && { contacts: parseList(row.contacts, isText) ?? [], items: row.items };
  });

/** Null: none is left. */
export const noteItemsLeft = (items: string | null): Promise<void> =>
  withDb(async (db) => {
    await db.run("UPDATE unfinished_restores SET items = ?", [items]);
  });

/** Of those contacts. Another restore may have begun since, and isn't over. */
export const endRestore = (contacts: readonly string[]): Promise<void> =>
  withDb(async (db) => {
    await db.run("DELETE FROM unfinished_restores WHERE items IS NULL AND contacts = ?", [
      JSON.stringify(contacts),
    ]);
  });
