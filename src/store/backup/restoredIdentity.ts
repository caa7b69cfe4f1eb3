import { create } from "zustand";
import { getActiveDbSlot, slotItem } from "@/db/local";
import { isText, isTime, parseRecord } from "@/utils/json";
import { ss } from "@/utils/secureStore";
import { isDuress, readToShow } from "../shownData";

/**
 * That an identity was brought back, until the user has seen it: whom the backup doesn't know still
 * writes to the phone of before, and has to be added again.
 */
export interface RestoredIdentity {
  /** The profile may have got another one since. */
  orvelId: string;
  /** Epoch ms. Null: no contacts came back. */
  backupAt: number | null;
}

interface Restored {
  restored: RestoredIdentity | null;
  load(): Promise<void>;
  dismiss(): Promise<void>;
}

const itemOf = (slot: string): string => slotItem(slot, "backup.restored");

async function read(slot: string): Promise<RestoredIdentity | null> {
  const { orvelId, backupAt } = parseRecord(await ss.get(itemOf(slot))) ?? {};
  return isText(orvelId) ? { orvelId, backupAt: isTime(backupAt) ? backupAt : null } : null;
}

/** To be called before the identity is stored. `isNew`: the profile doesn't have it yet. */
export async function noteRestored(
  slot: string,
  { orvelId, backupAt }: RestoredIdentity,
  isNew: boolean,
): Promise<void> {
  const noted = isNew ? null : await read(slot);
  if (!isNew && noted?.orvelId !== orvelId) return; // this phone has met everybody itself
  const latest = Math.max(backupAt ?? 0, noted?.backupAt ?? 0) || null;
  await ss.set(itemOf(slot), JSON.stringify({ orvelId, backupAt: latest }));
}

/** Of the active profile. */
export const useRestoredIdentity = create<Restored>()((set) => ({
  restored: null,

  load: async () => {
    const restored = await readToShow(async () => (isDuress() ? null : read(getActiveDbSlot())));
    if (restored !== undefined) set({ restored });
  },

  dismiss: async () => {
    set({ restored: null });
    await ss.delete(itemOf(getActiveDbSlot()));
  },
}));

export const forgetRestored = (): void => useRestoredIdentity.setState({ restored: null });
