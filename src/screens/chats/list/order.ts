/*
 * Sorts the visible contacts once and splits them into active and archived, so both lists keep the
 * same order.
 */
import { normalizeOrvelId } from "@/crypto/orvelId";
import type { Contact } from "@/types/contact";
import type { MessagePreview } from "@/types/message";
import { isNumber } from "@/utils/json";

type Previews = Readonly<Record<string, MessagePreview>>;

export interface ChatLists {
  active: readonly Contact[];
  archived: readonly Contact[];
}

/** Pinned ones first, then those with the latest message. */
export function listChats(
  contacts: readonly Contact[],
  previews: Previews,
  ownId: string | null,
): ChatLists {
  // Both ids are normalized before comparing, so spelling doesn't matter. With null nobody is left
  // out as oneself.
  const own = ownId && normalizeOrvelId(ownId);
  // A chat without messages counts from when the contact was added.
  const activeAt = ({ orvelId, addedAt }: Contact): number => {
    const writtenAt = previews[orvelId]?.createdAt;
    return isNumber(writtenAt) ? writtenAt : addedAt;
  };
  // The filter makes a new array, so sorting leaves the caller's contacts alone. A pinned chat
  // from 100 precedes an unpinned one from 900.
  const shown = contacts
    .filter(({ orvelId, hidden }) => !hidden && normalizeOrvelId(orvelId) !== own)
    .sort(
      (a, b) => Number(b.pinned ?? false) - Number(a.pinned ?? false) || activeAt(b) - activeAt(a),
    );
  return {
    active: shown.filter(({ archived }) => !archived),
    archived: shown.filter(({ archived }) => archived),
  };
}
