import { isRecord, isText, parseRecord } from "@/utils/json";
import { ss } from "@/utils/secureStore";

/**
 * Stands in the secure store while a wipe runs, so that the next start finishes one that was cut
 * off. It keeps what item names need, as the databases that tell it are soon gone.
 */
const ITEM = "orvel.wipe.v1";

/** What the names of secure-store items are made of, beside the slots. */
export interface WipeIds {
  /** Orvel IDs of the profiles themselves, by slot. */
  ownIds: Record<string, string>;
  peerIds: string[];
  groupIds: string[];
}

export const NO_IDS: WipeIds = { ownIds: {}, peerIds: [], groupIds: [] };

const textsOf = (value: unknown): string[] => (Array.isArray(value) ? value.filter(isText) : []);

export async function readWipeMark(): Promise<WipeIds | null> {
  const text = await ss.get(ITEM);
  if (text === null) return null;
  const mark = parseRecord(text);
  if (!mark) return NO_IDS;
  const ownIds = Object.entries(isRecord(mark.ownIds) ? mark.ownIds : {});
  return {
    ownIds: Object.fromEntries(
      ownIds.filter((entry): entry is [string, string] => isText(entry[1])),
    ),
    peerIds: textsOf(mark.peerIds),
    groupIds: textsOf(mark.groupIds),
  };
}

export const writeWipeMark = (ids: WipeIds): Promise<void> => ss.set(ITEM, JSON.stringify(ids));

export const dropWipeMark = (): Promise<void> => ss.delete(ITEM);
