import { hkdfSha256, nacl, sha256, verifyDetached } from "@/crypto/primitives";
import { getIdItem, setIdItem } from "@/platform/secureStore/idItems";
import { DAY_MS } from "@/utils/durations";
import { concatBytes, toB64, tryFromB64, utf8 } from "@/utils/encoding";
import { inTurn } from "@/utils/inTurn";
import { isRecord } from "@/utils/json";
import { locks } from "@/utils/locks";
import { ss } from "@/utils/secureStore";
import { getActiveDbSlot, itemOfSlot } from "@/utils/slots";
import {
  firstListedDay,
  LIST_DAYS,
  listedMailboxId,
  loadToldMailboxes,
  type MailboxList,
  mailboxListText,
} from "./mailboxList";
import { relayNow } from "./relayClock";

/**
 * Everyone has another mailbox each day; to the relay they look unrelated. They come from a root, and
 * whoever holds that can name those of any day, and empty them too. So there are two roots: one is told
 * to contacts, for apps that know nothing else, and the other one to nobody. Of its mailboxes, which
 * come first, contacts get the names alone.
 */

/** Days change at 00:00 UTC. */
export const MAILBOX_EPOCH_MS = DAY_MS;
const MAILBOX_ID_BYTES = 16;
export const MAILBOX_NONCE_BYTES = 32;
const ROOT_BYTES = 32;
const LABEL = utf8("CorvaneMailbox");

export interface Mailbox {
  mailboxId: Uint8Array;
  mailboxIdB64: string;
  /** Proves to the relay whose mailbox it is. */
  signPublicKey: Uint8Array;
  signSecretKey: Uint8Array;
  /** The number of its day. */
  epoch: number;
}

const TOLD_ROOT = "orvel.mailboxRoot.self";
const UNTOLD_ROOT = "orvel.mailboxRoot.untold";
const rootOf = (orvelId: string): string => `orvel.mailboxRoot.peer.${orvelId}`;
const lastLoginOf = (slot: string): string => itemOfSlot("mailboxRoot.lastEpoch", slot);

export const epochFor = (time: number, length = MAILBOX_EPOCH_MS): number =>
  Math.floor(time / length);

/** Below 0 once the mailbox's day is over. */
export const msUntilDayEnds = ({ epoch }: Mailbox, now: number): number =>
  (epoch + 1) * MAILBOX_EPOCH_MS - now;

export function deriveMailbox(root: Uint8Array, epoch: number): Mailbox {
  const day = new Uint8Array(8);
  const view = new DataView(day.buffer);
  view.setUint32(0, Math.floor(epoch / 2 ** 32));
  view.setUint32(4, epoch % 2 ** 32);
  const seed = hkdfSha256(root, undefined, concatBytes(LABEL, day), 32);
  try {
    const { publicKey, secretKey } = nacl.sign.keyPair.fromSeed(seed);
    return {
      ...mailboxIdForSignPublicKey(publicKey),
      signPublicKey: publicKey,
      signSecretKey: secretKey,
      epoch,
    };
  } finally {
    seed.fill(0);
  }
}

export const currentMailbox = (
  root: Uint8Array,
  time: number,
  length = MAILBOX_EPOCH_MS,
): Mailbox => deriveMailbox(root, epochFor(time, length));

function mailboxIdForSignPublicKey(
  publicKey: Uint8Array,
): Pick<Mailbox, "mailboxId" | "mailboxIdB64"> {
  const mailboxId = sha256(publicKey).slice(0, MAILBOX_ID_BYTES);
  return { mailboxId, mailboxIdB64: toB64(mailboxId) };
}

export const generateMailboxRoot = (): Uint8Array => nacl.randomBytes(ROOT_BYTES);

/** How a mailbox is named to a relay. */
export const mailboxClaim = ({ mailboxIdB64, signPublicKey }: Mailbox) => ({
  mailboxId: mailboxIdB64,
  mailboxSignPubKey: toB64(signPublicKey),
});

/** The nonce that a relay wants signed; null when the challenge holds none. */
export const challengeNonce = (challenge: unknown): Uint8Array | null =>
  isRecord(challenge) ? tryFromB64(challenge.nonce) : null;

export const mailboxAuthProof = (signSecretKey: Uint8Array, nonce: Uint8Array): Uint8Array =>
  nacl.sign.detached(nonce, signSecretKey);

export const verifyMailboxAuth = (
  publicKey: Uint8Array,
  message: Uint8Array,
  signature: Uint8Array,
): boolean =>
  publicKey.length === 32 &&
  signature.length === 64 &&
  verifyDetached(message, signature, publicKey);

export const parseMailboxRoot = (rootB64: string | null): Uint8Array | null =>
  tryFromB64(rootB64, ROOT_BYTES);

/** Made at its first use, and then the same for good, for all profiles. */
const ownRoot = (item: string): Promise<Uint8Array> =>
  inTurn(locks.item(item), async () => {
    const stored = parseMailboxRoot(await ss.get(item));
    if (stored) return stored;
    const root = generateMailboxRoot();
    await ss.set(item, toB64(root));
    return root;
  });

/** The one that is told. */
export const getOwnMailboxRoot = (): Promise<Uint8Array> => ownRoot(TOLD_ROOT);

export const getOwnMailboxRootB64 = async (): Promise<string> => toB64(await getOwnMailboxRoot());

export const getOwnCurrentMailbox = async (time: number): Promise<Mailbox> =>
  currentMailbox(await ownRoot(UNTOLD_ROOT), time);

/** In the given order; `withTold`: for each day also that of the root that is told. */
export async function getOwnMailboxesForEpochs(
  epochs: readonly number[],
  withTold = true,
): Promise<Mailbox[]> {
  const roots = [await ownRoot(UNTOLD_ROOT), ...(withTold ? [await getOwnMailboxRoot()] : [])];
  return epochs.flatMap((epoch) => roots.map((root) => deriveMailbox(root, epoch)));
}

/** The last one that was made, for the name of its first mailbox: it takes 60 keys. */
let lastList = { firstId: "", text: "" };

/** Those that contacts write to from now on. */
export async function getOwnMailboxList(time: number): Promise<string> {
  const root = await ownRoot(UNTOLD_ROOT);
  const firstDay = firstListedDay(epochFor(time));
  const firstId = deriveMailbox(root, firstDay).mailboxIdB64;
  if (lastList.firstId !== firstId) {
    const days = Array.from({ length: LIST_DAYS }, (_, i) => firstDay + i);
    const ids = concatBytes(...days.map((day) => deriveMailbox(root, day).mailboxId));
    lastList = { firstId, text: mailboxListText({ firstDay, ids }) };
  }
  return lastList.text;
}

/** A text that is no root is ignored. */
export async function setContactMailboxRoot(orvelId: string, rootB64: string): Promise<void> {
  if (parseMailboxRoot(rootB64)) await setIdItem(rootOf(orvelId), rootB64);
}

export const getContactMailboxRoot = async (orvelId: string): Promise<Uint8Array | null> =>
  parseMailboxRoot(await getIdItem(rootOf(orvelId)));

/**
 * Where mail for the contact goes. Null: nothing but its name leads there. Once its list has run out
 * that is so too, for it may look no longer after what comes from the root; but on another relay
 * (`isElsewhere`) there is no other way.
 */
export async function getContactCurrentMailboxId(
  orvelId: string,
  time: number,
  isElsewhere = false,
): Promise<string | null> {
  const { list } = await loadToldMailboxes(orvelId);
  if (list && !isElsewhere) return listedMailboxId(list, epochFor(time));
  return mailboxIdOf(await getContactMailboxRoot(orvelId), list, time);
}

/** By either clock: the relay may lie about the time, and ours be wrong. */
export async function hasListedToday(orvelId: string): Promise<boolean> {
  const { list } = await loadToldMailboxes(orvelId);
  const isListed = (time: number) =>
    list !== null && listedMailboxId(list, epochFor(time)) !== null;
  return isListed(relayNow()) || isListed(Date.now());
}

/** By the list, or else by the root. */
export const mailboxIdOf = (
  root: Uint8Array | null,
  list: MailboxList | null,
  time: number,
): string | null =>
  (list && listedMailboxId(list, epochFor(time))) ??
  (root && currentMailbox(root, time).mailboxIdB64);

/** The day up to which the slot has emptied its mailboxes. */
export async function getLastMailboxConnectEpoch(slot = getActiveDbSlot()): Promise<number | null> {
  const text = await ss.get(lastLoginOf(slot));
  return text && /^\d{1,15}$/.test(text) ? Number(text) : null;
}

export async function setLastMailboxConnectEpoch(
  epoch: number,
  slot = getActiveDbSlot(),
): Promise<void> {
  if (!Number.isSafeInteger(epoch) || epoch < 0) return;
  await ss.set(lastLoginOf(slot), String(epoch));
}
