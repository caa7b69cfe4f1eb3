/*
 * Turns a channel's manifest into the bytes that are signed, and into the JSON that is handed out,
 * and reads that JSON back. The signature covers the bytes, not the JSON, so a reader parses the
 * fields, builds the bytes from them again and checks the signature against those. A field
 * therefore has to be treated alike in the signed bytes, the serializer and the parser.
 */
import type { ChannelManifest } from "@/types/channel";
import { concatBytes, toB64, tryFromB64 } from "@/utils/encoding";
import { isNumber, isText, parseRecord } from "@/utils/json";
import { flag, hashOf, i64, idBytes, labelled, u8, u64 } from "./bytes";
import { isSigned, signWith } from "./signing";

const KEY_BYTES = 32;
const SALT_BYTES = 16;
const HASH_BYTES = 32;
/**
 * The highest channelType that is accepted.
 */
const LAST_TYPE = 3;

/**
 * A leading byte tells the two cases apart: null gives a single 0, a hash gives 1 and then its
 * bytes.
 */
const optional = (hash: Uint8Array | null): Uint8Array[] =>
  hash ? [flag(true), hash] : [flag(false)];

/**
 * The order here is part of the format: moving, adding or dropping an item breaks existing
 * signatures. Name and description go in as hashes, so each takes 32 bytes however long it is.
 * pinnedPostSeq uses i64 because it can be -1, which u64 would turn into 0.
 */
export const buildManifestSignedInput = (manifest: ChannelManifest): Uint8Array =>
  concatBytes(
    idBytes(manifest.channelId),
    manifest.salt,
    manifest.channelEd25519Pub,
    hashOf(manifest.name),
    hashOf(manifest.description),
    ...optional(manifest.avatarHash),
    u8(manifest.channelType),
    u64(manifest.createdAtHourMs),
    u64(manifest.manifestSeq),
    ...optional(manifest.contentKeyHash),
    manifest.delegationsHash,
    manifest.revokedHash,
    i64(manifest.pinnedPostSeq),
    flag(manifest.discussionsEnabled),
  );

/**
 * The label keeps a manifest's signature from passing for one of the owner's other actions, which
 * the same key signs.
 */
const signedBytes = (manifest: ChannelManifest): Uint8Array =>
  labelled("CHANNEL_MANIFEST", buildManifestSignedInput(manifest));

export const signManifest = (
  manifest: ChannelManifest,
  channelEd25519Secret: Uint8Array,
): Uint8Array => signWith(signedBytes(manifest), channelEd25519Secret);

/** By the manifest's own key: whether that is the channel's, its id tells. */
export const verifyManifest = (manifest: ChannelManifest, signature: Uint8Array): boolean =>
  isSigned(() => signedBytes(manifest), signature, manifest.channelEd25519Pub);

/** The text that relays keep and hand out. */
export const serializeSignedManifest = (manifest: ChannelManifest, signature: Uint8Array): string =>
  JSON.stringify({
    channelId: manifest.channelId,
    salt: toB64(manifest.salt),
    channelEd25519Pub: toB64(manifest.channelEd25519Pub),
    sig: toB64(signature),
    name: manifest.name,
    description: manifest.description,
    avatarHash: manifest.avatarHash && toB64(manifest.avatarHash),
    channelType: manifest.channelType,
    createdAtHourMs: manifest.createdAtHourMs,
    manifestSeq: manifest.manifestSeq,
    contentKeyHash: manifest.contentKeyHash && toB64(manifest.contentKeyHash),
    delegationsHash: toB64(manifest.delegationsHash),
    revokedHash: toB64(manifest.revokedHash),
    pinnedPostSeq: manifest.pinnedPostSeq,
    discussionsEnabled: manifest.discussionsEnabled,
  });

/**
 * The type is signed as one byte, so 1.5 and 257 would both sign as 1 and fit a signature made for
 * type 1. Only whole numbers from 0 to 3 get through.
 */
const isType = (value: unknown): value is number =>
  Number.isInteger(value) && Number(value) >= 0 && Number(value) <= LAST_TYPE;

/** Undefined for a text that is no hash. With another length, one signature would fit two manifests. */
const optionalHash = (value: unknown): Uint8Array | null | undefined =>
  isText(value) ? (tryFromB64(value, HASH_BYTES) ?? undefined) : null;

/** The caller checks that the id belongs to the key. */
export function parseAndVerifyManifest(text: unknown): ChannelManifest | null {
  // The text comes from outside, so whatever is wrong with it is answered with null.
  const fields = isText(text) ? parseRecord(text) : null;
  if (!fields) return null;
  const { channelId, name, description, channelType } = fields;
  const { createdAtHourMs, manifestSeq, pinnedPostSeq } = fields;
  if (!isText(channelId) || !isText(name) || !isText(description) || !isType(channelType)) {
    return null;
  }
  if (!isNumber(createdAtHourMs) || !isNumber(manifestSeq) || !isNumber(pinnedPostSeq)) return null;
  const salt = tryFromB64(fields.salt, SALT_BYTES);
  const channelEd25519Pub = tryFromB64(fields.channelEd25519Pub, KEY_BYTES);
  const signature = tryFromB64(fields.sig);
  const avatarHash = optionalHash(fields.avatarHash);
  const contentKeyHash = optionalHash(fields.contentKeyHash);
  const delegationsHash = tryFromB64(fields.delegationsHash);
  const revokedHash = tryFromB64(fields.revokedHash);
  if (!salt || !channelEd25519Pub || !signature || !delegationsHash || !revokedHash) return null;
  // Null is a valid value here and means that there is no hash; only undefined marks a text that
  // couldn't be read as one.
  if (avatarHash === undefined || contentKeyHash === undefined) return null;
  // Built from the known fields alone, so extra ones in the JSON fall away unsigned. A
  // discussionsEnabled other than true reads as false, and then fails the signature if true was
  // signed.
  const manifest: ChannelManifest = {
    channelId,
    salt,
    channelEd25519Pub,
    name,
    description,
    avatarHash,
    channelType,
    createdAtHourMs,
    manifestSeq,
    contentKeyHash,
    delegationsHash,
    revokedHash,
    pinnedPostSeq,
    discussionsEnabled: fields.discussionsEnabled === true,
  };
  // So far channelId is only known to be a text. Its length is checked while the signed bytes are
  // built, inside verifyManifest.
  return verifyManifest(manifest, signature) ? manifest : null;
}
