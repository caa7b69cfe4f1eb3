import { getIdItem, setIdItem } from "@/platform/secureStore/idItems";
import { DAY_MS } from "@/utils/durations";
import { toB64, tryFromB64 } from "@/utils/encoding";
import { isText } from "@/utils/json";
import { relayNow } from "./relayClock";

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

/** By both clocks: the relay may lie about the time, and ours be wrong. */
export function hasRunOut({ firstDay, ids }: MailboxList): boolean {
  const endDay = firstDay + ids.length / ID_BYTES;
  return [relayNow(), Date.now()].every((time) => Math.floor(time / DAY_MS) >= endDay);
}

/** What a contact has last told of its mailboxes. */
interface Told {
  /** In relay time; 0 for nothing. */
  at: number;
  list: MailboxList | null;
}

const itemOf = (orvelId: string): string => `orvel.mailboxes.peer.${orvelId}`;

/** "<at> <list> <earlier list>" */
async function readItem(orvelId: string): Promise<{ at: number; lists: MailboxList[] }> {
  const [at, ...words] = ((await getIdItem(itemOf(orvelId))) ?? "").split(" ");
  const texts = [words.slice(0, 2), words.slice(2)].map((list) => list.join(" "));
  const lists = texts.map(parseMailboxList).filter((list) => list !== null);
  return { at: Number(at) || 0, lists };
}

const namesDayOf =
  (time: number) =>
  (list: MailboxList): boolean =>
    listedMailboxId(list, Math.floor(time / DAY_MS)) !== null;

/** The list that names today's. */
export async function loadToldMailboxes(orvelId: string): Promise<Told> {
  const { at, lists } = await readItem(orvelId);
  return { at, list: lists.find(namesDayOf(relayNow())) ?? lists[0] ?? null };
}

/**
 * `keepsEarlier`: the list before it is of the same phone. It counts again once a relay that has lied to both
 * about the day tells the right one: nobody could say so in a mailbox that the other doesn't know.
 */
export async function saveToldMailboxes(
  orvelId: string,
  { at, list }: Told,
  keepsEarlier = false,
): Promise<void> {
  const { lists } = keepsEarlier && list ? await readItem(orvelId) : { lists: [] };
  const others = lists.filter(({ firstDay }) => firstDay !== list?.firstDay);
  const earlier = others.find(namesDayOf(Date.now())) ?? others[0];
  const texts = [list, earlier].flatMap((one) => (one ? [mailboxListText(one)] : []));
  await setIdItem(itemOf(orvelId), [at, ...texts].join(" "));
}
