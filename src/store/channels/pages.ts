import { hasHeadRow, ingestChannelPosts, normalizePullRow } from "@/crypto/channels";
import { sha256 } from "@/crypto/primitives";
import { takeTurns } from "@/platform/time/takeTurns";
import type { PostRow } from "@/types/channel";
import type { FeedPost, FeedProgress, PostMark, RowMark } from "@/types/feed";
import { DAY_MS, HOUR_MS } from "@/utils/durations";
import { toB64, utf8 } from "@/utils/encoding";
import {
  beginAnew,
  changeProgress,
  forgetHead,
  headOf,
  ownHead,
  progressOf,
  returnToFormerHead,
} from "./feeds";
import { type Reader, take } from "./reading";
import { channelRelay } from "./relay";
import { toldBans, toldDeletions } from "./told";

/**
 * The pages of one load. It goes on at the last row that was looked at, or at the head, if the relay
 * doesn't have that row any more; and it begins anew if it doesn't have the head either.
 */

/** Relays give far fewer at once. The rest comes with the next page. */
const MAX_PAGE_ROWS = 2_000;
/** What stands behind the head is looked at again as long as it is no more: a relay may have lied. */
const MAX_REPEATED_BYTES = 32 << 10;
/** Any member can make it look as if the chain went on elsewhere. */
const DOUBT_INTERVAL_MS = HOUR_MS;
/** If much has to be read for it. */
const COSTLY_DOUBT_INTERVAL_MS = DAY_MS;
const COSTLY_BYTES = 4 << 20;
/** Relays give more at once, if they have more. */
const SHORT_PAGE = { rows: 40, bytes: 256 << 10 };
/** Looked at behind a gap, before it counts as one. */
const MAX_GAP_PAGES = 5;
/** What a row takes beside its ciphertext. */
const ROW_BYTES = 100;

export interface LoadOptions {
  /** The user is about to post: it must not happen beside the chain, as far as that is soon found out. */
  isBeforePost?: boolean;
  /** Whatever was looked at behind the head before. */
  isAtHead?: boolean;
}

interface Place {
  lastRow: number;
  /** The next page has to show that the relay still has this row, which is the next one. */
  known: "last" | "head" | null;
  /** See `RowMark`. */
  bytes: number;
}

/** How far it has come: each page changes it. */
export interface Load extends Place {
  /** In a row, with nothing in its place. */
  uselessPages: number;
  /** Strays are a reason to read the channel anew, once. */
  mayDoubt: boolean;
  isBeforePost: boolean;
}

export interface Page {
  /** False: the relay has refused, and says why if it does. */
  ok: boolean;
  error?: string;
  /** Those that are new in the feed. */
  posts: FeedPost[];
  /** The relay has no more. */
  isLast: boolean;
  /** It had hardly more when it answered. */
  isShort: boolean;
  /** The relay has later rows, but lacks the next one. */
  hasGap: boolean;
}

const LAST_PAGE = { posts: [], isLast: true, isShort: true, hasGap: false };

interface Rows extends Pick<Page, "ok" | "error" | "hasGap"> {
  rows: PostRow[];
  /** What the same answer holds behind the first number that is missing. */
  behindGap: PostRow[];
}

/** Clocks can be set back. */
const isOver = (since: number, intervalMs: number): boolean =>
  Math.abs(Date.now() - since) > intervalMs;

const hashOf = ({ seqNum, ciphertext, nonce }: PostRow): string =>
  toB64(sha256(utf8(`${seqNum} ${nonce} ${ciphertext}`)));

const sizeOf = (rows: readonly PostRow[]): number =>
  rows.reduce((sum, { ciphertext }) => sum + ciphertext.length + ROW_BYTES, 0);

const atLast = ({ seqNum, bytes }: RowMark): Place => ({
  lastRow: seqNum - 1,
  known: "last",
  bytes,
});

function atHead({ store, channelId }: Reader): Place {
  const { head } = progressOf(store, channelId);
  return { lastRow: head ? head.seqNum - 1 : -1, known: head && "head", bytes: 0 };
}

/**
 * A new contact's posts come only when the channel is read anew. So it is where what was stored couldn't
 * be read whole: there are posts then, but no head.
 */
export function beginLoad(
  reader: Reader,
  { isBeforePost = false, isAtHead = false }: LoadOptions,
): Load {
  const { store, channelId, signerOf } = reader;
  const { strangers, head, last: before, awaited, doubtedAt } = progressOf(store, channelId);
  const others = strangers.filter((orvelId) => !signerOf(orvelId));
  const isHeadLost = !head && !before && awaited.length === 0;
  if (others.length < strangers.length || isHeadLost) {
    beginAnew(store, channelId, { strangers: others });
  }
  toldDeletions(channelId).clear();
  toldBans(channelId).clear();
  const { last } = progressOf(store, channelId);
  const far = last && last.bytes > MAX_REPEATED_BYTES ? last : null;
  const isCostly = last && last.bytes > COSTLY_BYTES;
  const intervalMs = isCostly ? COSTLY_DOUBT_INTERVAL_MS : DOUBT_INTERVAL_MS;
  const mayDoubt = isOver(doubtedAt, intervalMs) || (isBeforePost && !far);
  const place = far && !isAtHead ? atLast(far) : atHead(reader);
  return { ...place, uselessPages: 0, mayDoubt, isBeforePost };
}

/** The rows that follow one, up to the first number that is missing. */
async function fetchRows({ channelId, check }: Reader, since: number): Promise<Rows> {
  const answer = await channelRelay().pubchannelPull(channelId, since);
  check();
  if (!answer.ok || !answer.posts) {
    return { ok: false, error: answer.error, rows: [], hasGap: false, behindGap: [] };
  }
  const rows = answer.posts
    .map(normalizePullRow)
    .filter((row) => row !== null)
    .filter(({ seqNum }) => Number.isSafeInteger(seqNum) && seqNum > since)
    .sort((a, b) => a.seqNum - b.seqNum)
    .slice(0, MAX_PAGE_ROWS);
  return { ok: true, ...splitAtGap(rows, since) };
}

function splitAtGap(rows: PostRow[], since: number): Omit<Rows, "ok" | "error"> {
  const end = rows.findIndex(({ seqNum }, i) => seqNum > (rows[i - 1]?.seqNum ?? since) + 1);
  return end < 0
    ? { rows, hasGap: false, behindGap: [] }
    : { rows: rows.slice(0, end), hasGap: true, behindGap: rows.slice(end) };
}

/**
 * The relay has lost rows, but none that anybody has posted on: the next post behind them names the head, or
 * there is none yet.
 */
async function isGapHarmless(reader: Reader, behindGap: readonly PostRow[]): Promise<boolean> {
  const { store, channelId, cek, check } = reader;
  const head = ownHead(store, channelId);
  const turns = takeTurns();
  let rows = behindGap;
  for (let page = 0; page < MAX_GAP_PAGES; page++) {
    for (const row of rows) {
      const { posts, hasStrays } = ingestChannelPosts(channelId, [row], cek, head);
      if (posts.length > 0 || hasStrays) return !hasStrays;
      await turns();
      check();
    }
    const lastRow = rows.at(-1);
    if (!lastRow) return true;
    const next = await fetchRows(reader, lastRow.seqNum);
    if (!next.ok) return false;
    rows = [...next.rows, ...next.behindGap];
  }
  return false;
}

function readAnew(
  reader: Reader,
  load: Load,
  change?: Partial<FeedProgress>,
  start?: PostMark | null,
): Promise<Page> {
  beginAnew(reader.store, reader.channelId, change, start);
  Object.assign(load, atHead(reader), { uselessPages: 0, mayDoubt: false });
  return readPage(reader, load);
}

export async function readPage(reader: Reader, load: Load): Promise<Page> {
  const { store, channelId, cek } = reader;
  const found = await fetchRows(reader, load.lastRow);
  const { ok, error, rows } = found;
  if (!ok) return { ...LAST_PAGE, ok, error };
  const { last } = progressOf(store, channelId);
  const head = ownHead(store, channelId);
  if (load.known === "last" && !rows.some((row) => hashOf(row) === last?.rowHashB64)) {
    changeProgress(store, channelId, { last: null, stray: null });
    Object.assign(load, atHead(reader));
    return readPage(reader, load);
  }
  if (load.known === "head" && head && !hasHeadRow(channelId, rows, cek, head)) {
    forgetHead(store, channelId);
    return readAnew(reader, load);
  }
  return rows.length > 0 ? takeRows(reader, load, found) : endLoad(reader, load, found);
}

async function takeRows(reader: Reader, load: Load, found: Rows): Promise<Page> {
  const { store, channelId } = reader;
  const { rows, hasGap } = found;
  const lastRow = rows.at(-1) as PostRow;
  const { posts, isAnyInPlace, stray } = await take(reader, rows);
  // Relays give more than one row at once, if they have more. Any but the head may be invented.
  const isLast = load.known === "head" && !hasGap && lastRow.seqNum === load.lastRow + 1;
  load.lastRow = lastRow.seqNum;
  load.known = null;
  if (isLast) return endLoad(reader, load, found);
  load.uselessPages = isAnyInPlace ? 0 : load.uselessPages + 1;
  const { head, last, stray: strayBefore } = progressOf(store, channelId);
  const behind = rows.filter(({ seqNum }) => seqNum > (head?.seqNum ?? -1));
  load.bytes = (isAnyInPlace ? 0 : load.bytes) + sizeOf(behind);
  const page = { ok: true, posts, isLast: false, hasGap: false };
  if (last && last.seqNum > lastRow.seqNum) {
    Object.assign(load, atLast(last)); // what stands between was looked at before
    return { ...page, isShort: false };
  }
  const mark = { seqNum: lastRow.seqNum, rowHashB64: hashOf(lastRow), bytes: load.bytes };
  if (behind.length > 0 && mark.rowHashB64 !== last?.rowHashB64) {
    const newest = stray ? hashOf(stray) : strayBefore;
    changeProgress(store, channelId, { last: mark, stray: newest });
  }
  const isShort = !hasGap && rows.length < SHORT_PAGE.rows && sizeOf(rows) < SHORT_PAGE.bytes;
  return { ...page, isShort };
}

/** The relay has nothing that follows. What hasn't come again by now is lost. */
async function endLoad(reader: Reader, load: Load, { hasGap, behindGap }: Rows): Promise<Page> {
  const { store, channelId, cek } = reader;
  const progress = progressOf(store, channelId);
  const { last, formerHead, checkedHead, checkedAt, stray, harmlessStray } = progress;
  if (last && last.seqNum > load.lastRow) {
    Object.assign(load, atLast(last));
    return readPage(reader, load);
  }
  const former = headOf(formerHead);
  if (former && former.seqNum > load.lastRow) {
    const found = await fetchRows(reader, former.seqNum - 1);
    const { ok, error, rows } = found;
    if (!ok) return { ...LAST_PAGE, ok, error };
    if (hasHeadRow(channelId, rows, cek, former)) {
      returnToFormerHead(store, channelId, load.lastRow);
      Object.assign(load, atHead(reader));
      return takeRows(reader, load, found);
    }
  }
  const [next] = behindGap;
  if (next && (await isGapHarmless(reader, behindGap))) {
    return takeRows(reader, load, { ok: true, ...splitAtGap(behindGap, next.seqNum - 1) });
  }
  if (load.mayDoubt && !former && stray && stray !== harmlessStray) {
    const isAllDue = !load.isBeforePost && isOver(checkedAt, COSTLY_DOUBT_INTERVAL_MS);
    return readAnew(reader, load, { doubtedAt: Date.now() }, isAllDue ? null : checkedHead);
  }
  const { head, awaited, lost } = progressOf(store, channelId);
  if (awaited.length > 0 || former) {
    const isSame = former && head?.postHashB64 === formerHead?.postHashB64;
    changeProgress(store, channelId, {
      formerHead: null,
      checkedHead: head,
      checkedAt: checkedHead ? checkedAt : Date.now(),
      harmlessStray: isSame ? stray : harmlessStray,
      awaited: [],
      lost: awaited.length > 0 ? awaited : lost,
    });
  }
  return { ...LAST_PAGE, ok: true, hasGap };
}
