/*
 * Defines the exact bytes for each thing a channel's owner can sign, and makes the signing and
 * verifying functions from them. Each action is described once, as a function from its arguments
 * to a labelled message; signer and verifier wrap that function, so both sides build the same
 * bytes. The labels differ, so a signature for one action doesn't hold for another.
 */
import { concatBytes, utf8 } from "@/utils/encoding";
import { idBytes, labelled, u64 } from "./bytes";
import { isSigned, signWith } from "./signing";

/** What the owner of a channel does, signed with the channel's key. */

export interface ChannelDelegation {
  channelId: string;
  /** May sign posts in the channel's name. */
  delegateeEd25519Pub: Uint8Array;
  /** Epoch ms; 0 leaves that side open. */
  validFrom: number;
  /**
   * Inclusive: with 10, a post of time 10 still counts and one of 11 doesn't.
   */
  validUntil: number;
  /** By which it can be revoked. */
  delegationSeq: number;
}

/**
 * Gives the message to sign, without the key or signature that signer and verifier add to the
 * arguments.
 */
type Action<Args extends unknown[]> = (...args: Args) => Uint8Array;

const deletion: Action<[channelId: string, seqNum: number]> = (channelId, seqNum) =>
  labelled("CHANNEL_DELETE", idBytes(channelId), u64(seqNum));
/**
 * The record goes in as text, so verifying needs it character for character and not parsed and
 * written again.
 */
const ban: Action<[channelId: string, banRecord: string]> = (channelId, banRecord) =>
  labelled("CHANNEL_BAN", idBytes(channelId), utf8(banRecord));
/**
 * Has the same items as a tombstone, an id and a time; only the label separates them.
 */
const pendingList: Action<[channelId: string, ts: number]> = (channelId, ts) =>
  labelled("CHANNEL_PENDING_LIST", idBytes(channelId), u64(ts));
/**
 * The key goes in as its base64 text, undecoded. The time takes the last 8 bytes, so where the
 * text ends is clear.
 */
const approval: Action<[channelId: string, joinEpkB64: string, ts: number]> = (id, epk, ts) =>
  labelled("CHANNEL_APPROVE", idBytes(id), utf8(epk), u64(ts));
const tombstone: Action<[channelId: string, ts: number]> = (channelId, ts) =>
  labelled("CHANNEL_TOMBSTONE", idBytes(channelId), u64(ts));
const avatarSet: Action<[channelId: string, blobId: string]> = (channelId, blobId) =>
  labelled("CHANNEL_AVATAR_SET", idBytes(channelId), utf8(blobId));
const avatarDelete: Action<[channelId: string]> = (channelId) =>
  labelled("CHANNEL_AVATAR_DELETE", idBytes(channelId));
/**
 * The one place that sets the order of these items, for the signed message and for
 * buildDelegationSignedInput.
 */
const delegationItems = (delegation: ChannelDelegation): Uint8Array[] => [
  idBytes(delegation.channelId),
  delegation.delegateeEd25519Pub,
  u64(delegation.validFrom),
  u64(delegation.validUntil),
  u64(delegation.delegationSeq),
];
const delegated: Action<[delegation: ChannelDelegation]> = (delegation) =>
  labelled("CHANNEL_DELEGATION", ...delegationItems(delegation));

/**
 * The secret key is the last argument: signDelete(id, 3, secret) signs deletion(id, 3). The casts
 * are needed because slice and at lose the tuple's types.
 */
const signer =
  <Args extends unknown[]>(messageOf: Action<Args>) =>
  (...args: [...Args, channelEd25519Secret: Uint8Array]): Uint8Array =>
    signWith(messageOf(...(args.slice(0, -1) as Args)), args.at(-1) as Uint8Array);

/**
 * The last two arguments are the signature and the public key, in that order; those before them go
 * to the action.
 */
const verifier =
  <Args extends unknown[]>(messageOf: Action<Args>) =>
  (...args: [...Args, signature: Uint8Array, channelEd25519Pub: Uint8Array]): boolean => {
    const [signature, publicKey] = args.slice(-2) as [Uint8Array, Uint8Array];
    // Passed as a function because messageOf throws for a malformed id; the check then answers
    // false.
    return isSigned(() => messageOf(...(args.slice(0, -2) as Args)), signature, publicKey);
  };

export const signDelete = signer(deletion);
export const signBan = signer(ban);
export const signPendingList = signer(pendingList);
export const signApprove = signer(approval);
export const signTombstone = signer(tombstone);
export const signAvatarSet = signer(avatarSet);
export const signAvatarDelete = signer(avatarDelete);
export const signDelegation = signer(delegated);

export const verifyDelete = verifier(deletion);
export const verifyBan = verifier(ban);
export const verifyTombstone = verifier(tombstone);
export const verifyAvatarSet = verifier(avatarSet);
export const verifyAvatarDelete = verifier(avatarDelete);
/**
 * Checks the signature alone: neither the time span nor a revocation is looked at here.
 */
export const verifyDelegation = verifier(delegated);
/** These two are for relays. */
export const verifyPendingList = verifier(pendingList);
export const verifyApprove = verifier(approval);

/**
 * Has no label, so these are not the bytes that signDelegation signs; delegated puts the label
 * before the same items.
 */
export const buildDelegationSignedInput = (delegation: ChannelDelegation): Uint8Array =>
  concatBytes(...delegationItems(delegation));
