/*
 * Carries out what only the owner of a channel can do: changing its details, deleting posts,
 * banning members, and listing and answering join requests. Each action first fetches the signing
 * key and ends with "not_owner" when there is none, before anything reaches the relay. It then
 * signs and sends, and changes what this phone shows only after that has succeeded. Refusals by
 * the relay come back as words. Errors thrown while banning or handling join requests become words
 * too, whereas in deletePost they reject.
 */
import {
  normalizePullRow,
  readSealedPost,
  sealApprovalCapability,
  signApprove,
  signBan,
  signPendingList,
} from "@/crypto/channels";
import {
  type ChannelType,
  getChannelCapability,
  getChannelCEK,
  getChannelSigningKey,
} from "@/crypto/publicChannelStore";
import type { ChannelManifest } from "@/types/channel";
import { toB64 } from "@/utils/encoding";
import { idOfPost } from "@/utils/feedPosts";
import { isText } from "@/utils/json";
import { isDuress } from "../shownData";
import { CHANNEL_TYPES, listedEntryOf } from "./entries";
import { goneFrom, hideDeleted, openFeed } from "./feeds";
import { guardSteps } from "./guards";
import { applyBan } from "./ownerEvents";
import { channelRelay, type PendingJoin } from "./relay";
import { refuse, wordOf } from "./results";
import { changeEntry, publishRevision } from "./revisions";
import { sendDeletion } from "./signedRequests";
import type { ActionsCreator, ChannelActionResult, ChannelsStore } from "./state";
import { toldDeletions } from "./told";

/**
 * A field left out keeps its present value. An empty description clears it; an empty name is
 * refused.
 */
export interface ChannelInfoPatch {
  name?: string;
  description?: string;
  channelType?: ChannelType;
}

/** All but the owner get "not_owner", and nothing is sent. */
export interface OwnerActions {
  updateChannelInfo(channelId: string, patch: ChannelInfoPatch): Promise<ChannelActionResult>;
  /** Fails when the relay doesn't answer. */
  deletePost(channelId: string, seqNum: number): Promise<ChannelActionResult>;
  banMember(channelId: string, orvelId: string): Promise<ChannelActionResult>;
  listPendingJoins(channelId: string): Promise<ChannelActionResult<{ pending: PendingJoin[] }>>;
  answerJoinRequest(
    channelId: string,
    joinEpk: string,
    approve: boolean,
  ): Promise<ChannelActionResult>;
}

const NOT_OWNER = refuse("not_owner");

/**
 * In duress mode an owner looks like anyone else: each action here answers "not_owner".
 */
const signingKeyOf = async (channelId: string): Promise<Uint8Array | null> =>
  isDuress() ? null : getChannelSigningKey(channelId);

/** A word when the patch can't be applied. */
function revise(manifest: ChannelManifest, patch: ChannelInfoPatch): ChannelManifest | string {
  // Only a missing field falls back to the manifest. " News " becomes "News", and "  " becomes
  // empty and is refused below.
  const name = (patch.name ?? manifest.name).trim();
  const description = (patch.description ?? manifest.description).trim();
  if (!name) return "empty_name";
  // The manifest holds the type as its position in CHANNEL_TYPES; a word that isn't in the list
  // gives -1.
  const channelType =
    patch.channelType === undefined
      ? manifest.channelType
      : CHANNEL_TYPES.indexOf(patch.channelType);
  if (channelType < 0) return "bad_channel_type";
  return { ...manifest, name, description, channelType };
}

/** The relay may have lost the post since, and given its number to another one. */
async function isStillThere(
  store: ChannelsStore,
  channelId: string,
  seqNum: number,
): Promise<boolean> {
  // Compares the post shown here under this number with the one the relay holds now, by the id
  // made from its content. For number 7 it pulls from 6 and picks row 7 out of the answer. A
  // missing row, a missing key, a row that can't be opened or a post not shown here all give
  // false.
  const gone = goneFrom(store, channelId);
  const posts = store.getState().feeds[channelId] ?? [];
  const post = posts.find((one) => one.seqNum === seqNum && !gone.has(one.id));
  const cek = await getChannelCEK(channelId);
  const answer = await channelRelay().pubchannelPull(channelId, seqNum - 1);
  const row = answer.posts?.map(normalizePullRow).find((one) => one?.seqNum === seqNum);
  const sealed = row && cek && readSealedPost(row.ciphertext, row.nonce, cek);
  return sealed ? idOfPost(channelId, sealed.post) === post?.id : false;
}

export const ownerActions: ActionsCreator<OwnerActions> = (_, __, store) => ({
  updateChannelInfo: async (channelId, patch) => {
    const secret = await signingKeyOf(channelId);
    if (!secret) return NOT_OWNER;
    // The patch is laid over the manifest that publishRevision passes in, so fields outside the
    // patch stay as they are there. A text instead of a manifest is the reason it failed.
    const manifest = await publishRevision(channelId, secret, (present) => revise(present, patch));
    if (isText(manifest)) return refuse(manifest);
    // Taken from the published manifest and not from the patch, so the list shows the trimmed
    // texts and also the fields the patch left out.
    const { name, description, channelType } = listedEntryOf(manifest);
    changeEntry(store, channelId, { name, description, channelType });
    return { ok: true };
  },

  deletePost: async (channelId, seqNum) => {
    const step = guardSteps();
    const secret = await signingKeyOf(channelId);
    if (!secret) return NOT_OWNER;
    // The check below looks for the post in the store's feed, and would call it lost if the feed
    // weren't loaded.
    await step(openFeed(store, channelId));
    // A deletion names only a number, so the check comes before signing: if the relay has given 7
    // to another post since, that one would be deleted.
    if (!(await step(isStillThere(store, channelId, seqNum)))) return refuse("post_lost");
    const answer = await step(sendDeletion(channelId, seqNum, secret));
    if (!answer.ok) return refuse(answer.error);
    // Noted before the feed is filtered. When the relay then reports this same deletion, the
    // listener finds the number here and does nothing more.
    toldDeletions(channelId).add(seqNum);
    await hideDeleted(store, channelId);
    return { ok: true };
  },

  banMember: async (channelId, orvelId) => {
    const step = guardSteps();
    const secret = await signingKeyOf(channelId);
    if (!secret) return NOT_OWNER;
    // Members' phones ignore a ban record with an empty name, so none is sent.
    if (!orvelId) return refuse("bad_member");
    // Built once, because the signature covers this exact text and the same text is sent. Its
    // three fields are those parseBanRecord asks for, and the channel id ties the record to this
    // channel.
    const banRecord = JSON.stringify({ banned: orvelId, ts: Date.now(), channelId });
    try {
      const signature = toB64(signBan(channelId, banRecord, secret));
      const answer = await step(channelRelay().pubchannelBan(channelId, banRecord, signature));
      if (!answer.ok) return refuse(answer.error);
    } catch (error) {
      return refuse(wordOf(error, "ban_failed"));
    }
    // Only after the relay has taken the ban: adds the member to the stored list and hides their
    // posts here.
    await applyBan(store, channelId, orvelId);
    return { ok: true };
  },

  listPendingJoins: async (channelId) => {
    const step = guardSteps();
    const secret = await signingKeyOf(channelId);
    if (!secret) return NOT_OWNER;
    try {
      await channelRelay().reach(); // what is signed has the time at which it leaves
      const ts = Date.now();
      const signature = toB64(signPendingList(channelId, ts, secret));
      const answer = await step(channelRelay().pubchannelPending(channelId, ts, signature));
      // An accepted answer without a list means that nobody is waiting.
      return answer.ok ? { ok: true, pending: answer.pending ?? [] } : refuse(answer.error);
    } catch (error) {
      return refuse(wordOf(error, "pending_failed"));
    }
  },

  answerJoinRequest: async (channelId, joinEpk, approve) => {
    const step = guardSteps();
    const secret = await signingKeyOf(channelId);
    if (!secret) return NOT_OWNER;
    // Stays empty for a refusal, so the capability is read and sealed only when the owner
    // approves.
    let envelope = ""; // refuses
    if (approve) {
      const capability = await step(getChannelCapability(channelId));
      if (!capability) return refuse("no_capability");
      try {
        // Sealed to the applicant's public key, whose secret half stayed on their phone. A key
        // that can't be used ends here, before anything is sent.
        envelope = JSON.stringify(sealApprovalCapability(capability, joinEpk, channelId));
      } catch (error) {
        return refuse(wordOf(error, "seal_failed"));
      }
    }
    try {
      const relay = channelRelay();
      await relay.reach();
      // Taken after the connection stands, so that waiting for it doesn't age the signature. The
      // relay gets the same value that was signed.
      const ts = Date.now();
      const signature = toB64(signApprove(channelId, joinEpk, ts, secret));
      const answer = await step(
        relay.pubchannelApprove(channelId, joinEpk, envelope, ts, signature),
      );
      return answer.ok ? { ok: true } : refuse(answer.error);
    } catch (error) {
      return refuse(wordOf(error, "approve_failed"));
    }
  },
});
