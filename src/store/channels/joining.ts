/*
 * Brings the user into a channel by one of three ways: a link with a capability joins at once, a
 * link without one applies to the owner, and joinChannel starts from keys already at hand. Both
 * ways of joining end in subscribe, which expects the keys in storage and moves the channel from
 * the pending list to the subscribed ones. Refusals come back as results with a word, while
 * failures of storage, and of duress mode outside the manifest requests, reject.
 */
import { getPublicChannelManifest } from "@/api/publicChannels";
import {
  deriveChannelDeliveryToken,
  deriveChannelId,
  generateJoinEphemeral,
  parseAndVerifyManifest,
  unwrapCEK,
} from "@/crypto/channels";
import type { Identity } from "@/crypto/identity";
import { nacl, sha256 } from "@/crypto/primitives";
import {
  deleteChannel,
  deleteJoinRequest,
  getChannelDeliveryToken,
  isChannelOwned,
  saveChannelMeta,
  saveChannelSecrets,
  saveJoinRequest,
} from "@/crypto/publicChannelStore";
import type { ChannelManifest } from "@/types/channel";
import { type ChannelInvite, parseInviteLink } from "@/utils/channelInvite";
import { toB64 } from "@/utils/encoding";
import { isText, parseRecord } from "@/utils/json";
import { without } from "@/utils/without";
import { isDuress } from "../shownData";
import { entryOf, listedEntryOf, toChannelMeta, verifiedManifestFor } from "./entries";
import { guardSteps } from "./guards";
import { newestManifest } from "./manifests";
import { pullFirstPage } from "./pulls";
import { channelRelay } from "./relay";
import { OFFLINE, refuse, wordOf } from "./results";
import type {
  ActionsCreator,
  ChannelActionResult,
  ChannelsStore,
  SubscribedChannel,
} from "./state";

export interface JoiningActions {
  /** `applied`: the owner decides. Fails when the relay doesn't answer. */
  joinViaInvite(
    link: string,
    identity: Identity,
  ): Promise<ChannelActionResult<{ channelId: string; applied?: true }>>;
  joinChannel(
    channelId: string,
    capability: Uint8Array,
    cek: Uint8Array,
  ): Promise<ChannelActionResult>;
}

/** The key that the relay hands out in a wrapped form; a word when it isn't this channel's. */
export function openContentKey(
  envelope: string | undefined,
  capability: Uint8Array,
  { channelId, contentKeyHash }: Pick<ChannelManifest, "channelId" | "contentKeyHash">,
): Uint8Array | string {
  // Each failure has its own word, and callers tell it from a key by isText. The hash is compared
  // where the manifest names one.
  if (!envelope) return "no_content_key";
  const wrapped = parseRecord(envelope);
  if (!wrapped) return "bad_envelope";
  const cek = unwrapCEK(wrapped.ivB64, wrapped.wrappedB64, capability, channelId);
  if (!cek) return "cek_unwrap_failed";
  return contentKeyHash && !nacl.verify(sha256(cek), contentKeyHash) ? "cek_mismatch" : cek;
}

/** Its keys are stored already. Whoever has applied as well waits for nobody any more. */
export async function subscribe(
  { setState }: ChannelsStore,
  channel: SubscribedChannel,
): Promise<void> {
  const { channelId } = channel;
  const isOther = (one: { channelId: string }) => one.channelId !== channelId;
  // One update, so the channel is never seen as both pending and subscribed. An entry that is
  // there already stays as it is; on an empty list `every` is true, and the first channel is
  // added.
  setState(({ subscribed, pendingApplications, endings }) => ({
    endings: without(endings, channelId),
    subscribed: subscribed.every(isOther) ? [...subscribed, channel] : subscribed,
    pendingApplications: pendingApplications.filter(isOther),
  }));
  // Not waited for, and allowed to fail: the channel is joined by its keys, and refresh can write
  // the meta anew.
  void saveChannelMeta(channelId, toChannelMeta(channel)).catch(() => {});
  // If this fails, the next read of the storage deletes the request of a joined channel.
  await deleteJoinRequest(channelId).catch(() => {});
}

/** A word for a manifest that isn't the one of the link. */
const linkedManifest = (text: unknown, { channelId, channelEd25519Pub }: ChannelInvite) => {
  // The signature comes first, as the fields mean nothing before it. Then id and key must be those
  // of the link, and the id must also follow from the key and the salt, so that the two belong
  // together.
  const manifest = parseAndVerifyManifest(text);
  if (!manifest) return "bad_manifest";
  if (manifest.channelId !== channelId) return "channel_id_mismatch";
  if (!nacl.verify(manifest.channelEd25519Pub, channelEd25519Pub)) return "pubkey_mismatch";
  const isBound = deriveChannelId(manifest.channelEd25519Pub, manifest.salt) === channelId;
  return isBound ? manifest : "channel_id_unbound";
};

/**
 * Ends as a member already, as pending, or as refused. A request is pending from the moment it is
 * stored: if the relay never answers, the call rejects but the request stays, and the next start
 * shows it.
 */
async function apply(store: ChannelsStore, invite: ChannelInvite) {
  const { channelId, channelEd25519Pub } = invite;
  const step = guardSteps();
  const applied = { ok: true, applied: true, channelId } as const;
  const isIn = (list: readonly { channelId: string }[]) =>
    list.some((one) => one.channelId === channelId);
  // A function, because it is asked again after the wait for the manifest.
  const isPending = () => isIn(store.getState().pendingApplications);
  if (isIn(store.getState().subscribed)) return { ok: true, channelId } as const;
  if (isPending()) return applied;
  let text: unknown;
  try {
    text = (await step(getPublicChannelManifest(channelId)))?.signed_manifest_blob;
  } catch (error) {
    return refuse(wordOf(error, "manifest_fetch_failed"));
  }
  const manifest = verifiedManifestFor(text, channelId);
  if (!manifest) return refuse("bad_manifest");
  if (!nacl.verify(manifest.channelEd25519Pub, channelEd25519Pub)) return refuse("pubkey_mismatch");
  // Another call may have applied in the meantime; going on would make a second key pair for the
  // same channel.
  if (isPending()) return applied;

  const { name } = listedEntryOf(manifest);
  const { publicKey, secretKey } = generateJoinEphemeral();
  const epkB64 = toB64(publicKey);
  const request = { channelId, name, epkB64, eskB64: toB64(secretKey) };
  // Only after the key has been encoded for storage, or zeros would be stored.
  secretKey.fill(0);
  // Stored before it is sent: an approval is sealed to this key pair, and could not be opened if
  // the app ended with the secret half unsaved.
  await step(saveJoinRequest(request));
  const answer = await step(channelRelay().pubchannelApply(channelId, epkB64));
  if (!answer.ok) {
    // Otherwise the refused request would show as pending after the next start.
    await step(deleteJoinRequest(channelId));
    return refuse(answer.error);
  }
  store.setState(({ pendingApplications }) => ({
    pendingApplications: [
      ...pendingApplications.filter((one) => one.channelId !== channelId), // stored, and read since
      { channelId, name, epkB64 },
    ],
  }));
  return applied;
}

/**
 * Stores no keys until the relay has let the user in and the content key has passed its check, so
 * a refusal leaves no keys to clean up.
 */
async function joinWith(
  store: ChannelsStore,
  invite: ChannelInvite,
  capability: Uint8Array,
  identity: Identity,
) {
  const { channelId } = invite;
  const step = guardSteps();
  let text: unknown;
  try {
    text = (await step(getPublicChannelManifest(channelId)))?.signed_manifest_blob;
  } catch (error) {
    return refuse(wordOf(error, "manifest_fetch_failed"));
  }
  const manifest = linkedManifest(text, invite);
  if (isText(manifest)) return refuse(manifest);
  // Derived from the link's capability, since nothing is stored yet that it could be read from.
  const token = deriveChannelDeliveryToken(capability, channelId);
  const answer = await step(channelRelay().pubchannelJoin(channelId, token));
  if (!answer.ok) return refuse(answer.error);
  const cek = openContentKey(answer.contentKeyEnvelope, capability, manifest);
  if (isText(cek)) return refuse(cek);
  // The phone may have kept a later manifest than the one just fetched; the entry is made from the
  // later one.
  const newest = await step(newestManifest(channelId, text));
  if (!newest) return refuse("bad_manifest");
  await step(saveChannelSecrets(channelId, { cek, capability }));
  await step(subscribe(store, entryOf(newest, await step(isChannelOwned(channelId)))));
  await pullFirstPage(store, channelId, identity);
  return { ok: true, channelId } as const;
}

export const joiningActions: ActionsCreator<JoiningActions> = (_, __, store) => ({
  joinViaInvite: async (link, identity) => {
    const invite = parseInviteLink(link);
    if (!invite) return refuse("bad_invite");
    if (isDuress()) return OFFLINE;
    const { capability } = invite;
    // A link that carries the capability needs no decision by the owner.
    return capability ? joinWith(store, invite, capability, identity) : apply(store, invite);
  },

  joinChannel: async (channelId, capability, cek) => {
    if (isDuress()) return OFFLINE;
    const step = guardSteps();
    // Has to come first, as the delivery token is read from storage by channel id. For the same
    // reason a refusal below has to delete the channel again.
    await step(saveChannelSecrets(channelId, { cek, capability }));
    const token = await step(getChannelDeliveryToken(channelId));
    if (!token) return refuse("no_delivery_token");
    const answer = await step(channelRelay().pubchannelJoin(channelId, token));
    const manifest = answer.manifest
      ? await step(newestManifest(channelId, answer.manifest))
      : null;
    // No manifest at all is accepted, but one that was sent must leave a valid one: ok without a
    // manifest goes on, ok with an unreadable one and none kept gives "bad_manifest".
    if (!answer.ok || (answer.manifest && !manifest)) {
      await step(deleteChannel(channelId));
      return refuse(answer.ok ? "bad_manifest" : answer.error);
    }
    const owned = await step(isChannelOwned(channelId));
    // Stands in when the relay sent no manifest: the id serves as the name until a refresh brings
    // the real one.
    const unnamed: SubscribedChannel = {
      channelId,
      name: channelId,
      description: "",
      channelType: "open",
      owned,
      avatarHash: null,
      channelEd25519PubB64: null,
    };
    await step(subscribe(store, manifest ? entryOf(manifest, owned) : unnamed));
    return { ok: true };
  },
});
