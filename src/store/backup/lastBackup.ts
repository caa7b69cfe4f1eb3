import { changeDecoy, decoyChange } from "@/db/decoyData";
import { slotItem } from "@/db/local";
import { ss } from "@/utils/secureStore";
import { isDuress } from "../shownData";

/** When the profile's last backup was handed on. */

/** Among the decoy's changes. */
const DECOY_NAME = "lastBackup";

const itemOf = (slot: string): string => slotItem(slot, "backup.lastAt");

/** Epoch ms; null when there is none. */
export async function readLastBackup(slot: string): Promise<number | null> {
  const read = isDuress() ? decoyChange(DECOY_NAME) : ss.get(itemOf(slot));
  const at = Number(await read.catch(() => null));
  return at > 0 ? at : null;
}

export async function noteBackup(slot: string, at: number): Promise<void> {
  await (isDuress() ? changeDecoy(DECOY_NAME, at) : ss.set(itemOf(slot), String(at)));
}

/** Its identity is another one by now. */
export const forgetLastBackup = (slot: string): Promise<void> => ss.delete(itemOf(slot));
