/*
 * Keeps each channel's items in secure storage, one per kind, under names built from the kind and
 * the channel id. Writers first await `noteItems`, which registers the names, and only then store
 * anything. Secrets and join requests are written inside an update of a list of ids, one list for
 * channels and one for requests, and `deleteAllChannels` later finds the items through these
 * lists. Getters of single values treat a missing item as null, and secrets, heads and metadata of
 * the wrong shape as well.
 */
import { ALL_PROFILES, noteIdItems } from "@/platform/secureStore/idItems";
import {
  readStoredList,
  updateStoredList,
  withEntry,
  withoutEntry,
} from "@/platform/secureStore/storedList";
import { toB64, tryFromB64 } from "@/utils/encoding";
import { keySafe } from "@/utils/itemName";
import { isNumber, isText, parseList, parseRecord } from "@/utils/json";
import { ss } from "@/utils/secureStore";
import { deriveChannelDeliveryToken } from "./channelDeliveryToken";

/** The secrets and the small state of every public channel that the user follows or owns. */

export interface ChannelHead {
  /** Of the newest verified post. */
  seqNum: number;
  postHash: Uint8Array;
}

export type ChannelType = "open" | "readonly" | "moderated" | "approval";

export interface ChannelMeta {
  name: string;
  description: string;
  channelType: ChannelType;
  avatarHash: string | null;
  channelEd25519PubB64: string | null;
}

/** An application to an approval channel, with the key pair that was made for it. */
export interface ChannelJoinRequest {
  channelId: string;
  name: string;
  epkB64: string;
  eskB64: string;
}

const INDEX = "orvel.pubchannel.index.v1";
const JOIN_REQUEST_INDEX = "orvel.pubchannel.applyindex.v1";
const SECRET_LEN = 32;
const SIGNING_SECRET_LEN = 64;

/**
 * What is deleted with a channel, in this order: wherever the app ends, the channel can still be read, or goes at
 * the next start. Join requests stand apart.
 */
const CHANNEL_ITEMS = ["sign", "cek", "cap", "banned", "head", "meta", "manifest"] as const;
/**
 * `applyesk` stays out of the array above, so `deleteChannel` leaves a join request alone.
 */
type ItemKind = (typeof CHANNEL_ITEMS)[number] | "applyesk";

/**
 * The id goes through `keySafe` for the name only; the lists hold it unchanged, so ids can be read
 * back from them.
 */
const itemOf = (kind: ItemKind, channelId: string): string =>
  `orvel.pubchannel.${kind}.v1.${keySafe(channelId)}`;

/**
 * Keeps the order of CHANNEL_ITEMS, on which `deleteChannel` relies.
 */
const itemsOf = (channelId: string): string[] =>
  CHANNEL_ITEMS.map((kind) => itemOf(kind, channelId));

/** To be awaited before an item of a channel is written. */
const noteItems = (channelId: string): Promise<void> =>
  noteIdItems([...itemsOf(channelId), itemOf("applyesk", channelId)], ALL_PROFILES);

function need(condition: boolean, complaint: string): void {
  if (!condition) throw new Error(complaint);
}

/**
 * A value that does not decode to exactly `length` bytes counts as missing.
 */
const getSecret = async (
  kind: ItemKind,
  channelId: string,
  length: number,
): Promise<Uint8Array | null> => tryFromB64(await ss.get(itemOf(kind, channelId)), length);

export async function saveChannelSecrets(
  channelId: string,
  { cek, capability }: { cek: Uint8Array; capability: Uint8Array },
): Promise<void> {
  // Both sizes are checked before the first write, so a bad argument leaves storage as it was.
  need(cek.length === SECRET_LEN, "saveChannelSecrets: CEK must be 32 bytes");
  need(capability.length === SECRET_LEN, "saveChannelSecrets: capability must be 32 bytes");
  await noteItems(channelId);
  // The items are written before the new list is returned. If a write throws, the channel is not
  // added; saving a channel again does not list it twice.
  await updateStoredList(INDEX, isText, async (channelIds) => {
    await ss.set(itemOf("cek", channelId), toB64(cek));
    await ss.set(itemOf("cap", channelId), toB64(capability));
    return withEntry(channelIds, channelId);
  });
}

export const getChannelCEK = (channelId: string): Promise<Uint8Array | null> =>
  getSecret("cek", channelId, SECRET_LEN);

export const getChannelCapability = (channelId: string): Promise<Uint8Array | null> =>
  getSecret("cap", channelId, SECRET_LEN);

export async function getChannelDeliveryToken(channelId: string): Promise<string | null> {
  const capability = await getChannelCapability(channelId);
  // The token is not stored but derived on each call. A missing capability passes through as null.
  return capability && deriveChannelDeliveryToken(capability, channelId);
}

export async function saveChannelSigningKey(channelId: string, secret: Uint8Array): Promise<void> {
  need(
    secret.length === SIGNING_SECRET_LEN,
    "saveChannelSigningKey: signing secret must be 64 bytes",
  );
  await noteItems(channelId);
  await updateStoredList(INDEX, isText, async (channelIds) => {
    await ss.set(itemOf("sign", channelId), toB64(secret));
    return withEntry(channelIds, channelId);
  });
}

export const getChannelSigningKey = (channelId: string): Promise<Uint8Array | null> =>
  getSecret("sign", channelId, SIGNING_SECRET_LEN);

/**
 * Owning a channel means nothing more than holding a well-formed signing secret for it.
 */
export const isChannelOwned = async (channelId: string): Promise<boolean> =>
  (await getChannelSigningKey(channelId)) !== null;

/**
 * Does not enter the channel in the list. `deleteAllChannels` reaches these items only for a
 * channel that `saveChannelSecrets` or `saveChannelSigningKey` has listed.
 */
async function saveRecord(kind: ItemKind, channelId: string, record: object): Promise<void> {
  await noteItems(channelId);
  await ss.set(itemOf(kind, channelId), JSON.stringify(record));
}

/**
 * The hash is stored as base64 because JSON would turn a byte array into an object with numbered
 * keys.
 */
export const saveChannelHead = (
  channelId: string,
  { seqNum, postHash }: ChannelHead,
): Promise<void> => saveRecord("head", channelId, { seqNum, postHashB64: toB64(postHash) });

export async function getChannelHead(channelId: string): Promise<ChannelHead | null> {
  // The empty object lets a missing record be taken apart like any other; its fields are then
  // undefined and fail the checks below.
  const { seqNum, postHashB64 } = parseRecord(await ss.get(itemOf("head", channelId))) ?? {};
  const postHash = tryFromB64(postHashB64);
  return postHash && isNumber(seqNum) ? { seqNum, postHash } : null;
}

export const saveChannelMeta = (channelId: string, meta: ChannelMeta): Promise<void> =>
  saveRecord("meta", channelId, meta);

export async function getChannelMeta(channelId: string): Promise<ChannelMeta | null> {
  const stored = parseRecord(await ss.get(itemOf("meta", channelId)));
  const { name, description, channelType, avatarHash, channelEd25519PubB64 } = stored ?? {};
  // Name and type are required. The other fields fall back one by one: an `avatarHash` of 1 reads
  // as null and does not spoil the record.
  if (!isText(name) || !isText(channelType)) return null;
  return {
    name,
    description: isText(description) ? description : "",
    channelType: channelType as ChannelType,
    avatarHash: isText(avatarHash) ? avatarHash : null,
    channelEd25519PubB64: isText(channelEd25519PubB64) ? channelEd25519PubB64 : null,
  };
}

/** As its owner has signed it. */
export async function saveChannelManifest(channelId: string, signed: string): Promise<void> {
  await noteItems(channelId);
  await ss.set(itemOf("manifest", channelId), signed);
}

export const getChannelManifest = (channelId: string): Promise<string | null> =>
  ss.get(itemOf("manifest", channelId));

export const saveBannedMembers = (channelId: string, memberIds: readonly string[]): Promise<void> =>
  saveRecord("banned", channelId, memberIds);

/**
 * With nothing stored, the answer is an empty list and not null.
 */
export const getBannedMembers = async (channelId: string): Promise<string[]> =>
  parseList(await ss.get(itemOf("banned", channelId)), isText) ?? [];

export async function saveJoinRequest(request: ChannelJoinRequest): Promise<void> {
  const { channelId } = request;
  await noteItems(channelId);
  await updateStoredList(JOIN_REQUEST_INDEX, isText, async (channelIds) => {
    await ss.set(itemOf("applyesk", channelId), JSON.stringify(request));
    return withEntry(channelIds, channelId);
  });
}

export async function getJoinRequest(channelId: string): Promise<ChannelJoinRequest | null> {
  const request = parseRecord(await ss.get(itemOf("applyesk", channelId)));
  return request as ChannelJoinRequest | null;
}

export async function listJoinRequests(): Promise<ChannelJoinRequest[]> {
  const channelIds = await readStoredList(JOIN_REQUEST_INDEX, isText);
  const requests = await Promise.all(channelIds.map(getJoinRequest));
  // An id whose item is gone or unreadable is left out instead of failing the whole list.
  return requests.filter((request) => request !== null);
}

export async function deleteJoinRequest(channelId: string): Promise<void> {
  await updateStoredList(JOIN_REQUEST_INDEX, isText, async (channelIds) => {
    // The item goes before its entry. If the app ends in between, the entry left over is skipped
    // by `listJoinRequests`, and the deletion can be repeated.
    await ss.delete(itemOf("applyesk", channelId));
    return withoutEntry(channelIds, channelId);
  });
}

export const listChannelIds = (): Promise<string[]> => readStoredList(INDEX, isText);

export async function deleteChannel(channelId: string): Promise<void> {
  await updateStoredList(INDEX, isText, async (channelIds) => {
    // One at a time, because the order matters. A deletion that throws ends the loop before the
    // list changes, so the channel stays listed and can be deleted again.
    for (const item of itemsOf(channelId)) await ss.delete(item);
    return withoutEntry(channelIds, channelId);
  });
}

/** Deletes what a list names, and the list itself once nothing that it names is left. */
async function deleteListed(
  index: string,
  itemsFor: (channelId: string) => string[],
): Promise<{ failures: number; total: number }> {
  let failures = 0;
  // Starts at 1 for the list itself. One channel gives 7 items and a total of 8; one join request
  // gives 2.
  let total = 1;
  await updateStoredList(index, isText, async (channelIds) => {
    const items = channelIds.flatMap(itemsFor);
    // Unlike the loop in `deleteChannel`, this tries each item even when others fail.
    const results = await Promise.allSettled(items.map((item) => ss.delete(item)));
    failures = results.filter(({ status }) => status === "rejected").length;
    total += items.length;
    // Handing back the same ids keeps the list for another attempt; null gives it up.
    return failures > 0 ? channelIds : null;
  }).catch(() => {
    // Counts trouble with the list itself. If it could not be read, no items were added and the
    // result is 1 of 1.
    failures += 1;
  });
  return { failures, total };
}

/** Deletes whatever can be deleted, and fails at the end when something is left. */
export async function deleteAllChannels(): Promise<void> {
  // Neither call rejects, as `deleteListed` turns errors into counts. So a failure in one list
  // does not cut off the other, and the error below can name the sum of both.
  const [channels, requests] = await Promise.all([
    deleteListed(INDEX, itemsOf),
    deleteListed(JOIN_REQUEST_INDEX, (id) => [itemOf("applyesk", id)]),
  ]);
  const failures = channels.failures + requests.failures;
  const total = channels.total + requests.total;
  need(failures === 0, `deleteAllChannels: ${failures} of ${total} deletions failed`);
}
