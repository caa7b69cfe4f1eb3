import { slotItem } from "@/db/local";
import { ss } from "@/utils/secureStore";
import { isDuress } from "../shownData";

/** When the profile's last backup was handed on. The decoy has none. */

const itemOf = (slot: string): string => slotItem(slot, "backup.lastAt");

/** Epoch ms; null when there is none. */
export async function readLastBackup(slot: string): Promise<number | null> {
  if (isDuress()) return null;
  const at = Number(await ss.get(itemOf(slot)).catch(() => null));
  return at > 0 ? at : null;
}

export async function noteBackup(slot: string, at: number): Promise<void> {
  if (!isDuress()) await ss.set(itemOf(slot), String(at));
}

/** Its identity is another one by now. */
export const forgetLastBackup = (slot: string): Promise<void> => ss.delete(itemOf(slot));
