import { getIdItem, setIdItem } from "@/db/idItems";
import { toB64, tryFromB64 } from "@/utils/encoding";
import { isText } from "@/utils/json";

/**
 * Contacts are told the names of our mailboxes, day by day, and not the root that these come from: it
 * would also open them. As text: "<first day> <ids in base64>".
 */
export interface MailboxList {
  /** The number of the day whose mailbox comes first. */
  firstDay: number;
  ids: Uint8Array;
}

export const LIST_DAYS = 60;
/** After so many days a new list begins: who is away for some weeks isn't left without one. */
const RENEWAL_DAYS = 28;
const ID_BYTES = 16;

export const firstListedDay = (today: number): number => today - (today % RENEWAL_DAYS);

export const mailboxListText = ({ firstDay, ids }: MailboxList): string =>
  `${firstDay} ${toB64(ids)}`;

export function parseMailboxList(value: unknown): MailboxList | null {
  const [, day, idsB64 = ""] = (isText(value) && /^(\d{1,9}) (\S+)$/.exec(value)) || [];
  const ids = tryFromB64(idsB64, LIST_DAYS * ID_BYTES);
  return ids && { firstDay: Number(day), ids };
}

/** Null for a day that isn't on it. */
export function listedMailboxId({ firstDay, ids }: MailboxList, day: number): string | null {
  const start = (day - firstDay) * ID_BYTES;
  return start >= 0 && start < ids.length ? toB64(ids.slice(start, start + ID_BYTES)) : null;
}

/** What a contact has last told of its mailboxes. */
interface Told {
  /** In relay time; 0 for nothing. */
  at: number;
  list: MailboxList | null;
}

const itemOf = (orvelId: string): string => `orvel.mailboxes.peer.${orvelId}`;

export async function loadToldMailboxes(orvelId: string): Promise<Told> {
  const [at = "", ...list] = ((await getIdItem(itemOf(orvelId))) ?? "").split(" ");
  return { at: Number(at) || 0, list: parseMailboxList(list.join(" ")) };
}

export const saveToldMailboxes = (orvelId: string, { at, list }: Told): Promise<void> =>
  setIdItem(itemOf(orvelId), [at, ...(list ? [mailboxListText(list)] : [])].join(" "));
