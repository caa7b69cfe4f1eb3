/*
 * Creates a channel in a fixed order: generate its keys, sign the first manifest, save the secrets
 * on the phone, register with the relay, and only then show it in the list and build the invite. A
 * failure before the channel is shown gives a refusal. How much is cleaned up then depends on
 * whether the relay is known to have turned the channel down.
 */
import { cacheLocalAvatar } from "@/api/channelAvatars";
import { ApiError } from "@/api/identityDirectory";
import { registerPublicChannel } from "@/api/publicChannels";
import {
  deriveChannelDeliveryToken,
  generateCEK,
  generateChannelIdentity,
  hashChannelDeliveryToken,
  serializeSignedManifest,
  signManifest,
  wrapCEK,
} from "@/crypto/channels";
import { nacl, sha256 } from "@/crypto/primitives";
import {
  type ChannelType,
  deleteChannel,
  saveChannelMeta,
  saveChannelSecrets,
  saveChannelSigningKey,
} from "@/crypto/publicChannelStore";
import type { ChannelManifest } from "@/types/channel";
import { buildInviteLink } from "@/utils/channelInvite";
import { HOUR_MS } from "@/utils/durations";
import { toB64 } from "@/utils/encoding";
import { isDuress } from "../shownData";
import { CHANNEL_TYPES, toChannelMeta } from "./entries";
import { guardSteps } from "./guards";
import { OFFLINE, refuse, wordOf } from "./results";
import { changeEntry } from "./revisions";
import { sendTombstone, uploadAvatar } from "./signedRequests";
import type { ActionsCreator, ChannelActionResult, SubscribedChannel } from "./state";

export interface ChannelDraft {
  name: string;
  description: string;
  channelType: ChannelType;
  /** A local picture, with the SHA-256 of its bytes. */
  avatarUri?: string;
  /**
   * Goes into the signed manifest, so it has to be known before the picture is uploaded. A picture
   * that comes without it isn't uploaded.
   */
  avatarHash?: Uint8Array;
}

export interface CreationActions {
  createChannel(
    draft: ChannelDraft,
  ): Promise<ChannelActionResult<{ channelId: string; invite: string }>>;
}

const NO_HASH = new Uint8Array(32);

/**
 * Names that differ only in case or outer spaces count as the same: " News" and "news" collide.
 */
const plain = (name: string): string => name.trim().toLowerCase();

/**
 * Builds the manifest with sequence number 1. The creation time is rounded down to the full hour,
 * so that 14:37 UTC is published as 14:00. Of the content key only the SHA-256 goes in. The type
 * has to be one of CHANNEL_TYPES, as indexOf would give -1 for another; createChannel checks that
 * first.
 */
function newManifest(
  draft: ChannelDraft,
  identity: Pick<ChannelManifest, "channelId" | "salt" | "channelEd25519Pub">,
  cek: Uint8Array,
): ChannelManifest {
  const { channelId, salt, channelEd25519Pub } = identity;
  return {
    channelId,
    salt,
    channelEd25519Pub,
    name: draft.name,
    description: draft.description,
    avatarHash: draft.avatarHash ?? null,
    channelType: CHANNEL_TYPES.indexOf(draft.channelType),
    createdAtHourMs: Math.floor(Date.now() / HOUR_MS) * HOUR_MS,
    manifestSeq: 1,
    contentKeyHash: sha256(cek),
    delegationsHash: NO_HASH,
    revokedHash: NO_HASH,
    pinnedPostSeq: -1,
    discussionsEnabled: true,
  };
}

/** A channel without its picture is one all the same. */
async function showAvatar(channelId: string, secret: Uint8Array, file: string): Promise<void> {
  // The upload comes first: if it fails, no local copy is cached either.
  await uploadAvatar(channelId, secret, file);
  await cacheLocalAvatar(channelId, file);
}

/**
 * For a registration whose outcome is unknown. The local keys are forgotten only when the relay
 * confirms the end or says that it has no such channel; with no answer, or another error, they
 * stay.
 */
async function endUnanswered(
  channelId: string,
  secret: Uint8Array,
  forget: () => Promise<void>,
): Promise<void> {
  const answer = await sendTombstone(channelId, secret).catch(() => null);
  if (answer?.ok || answer?.error === "not_found") await forget();
}

export const creationActions: ActionsCreator<CreationActions> = (set, get, store) => ({
  createChannel: async (draft) => {
    const { name, description, channelType, avatarUri, avatarHash = null } = draft;
    // Only the user's own channels count. One that is merely followed may have the same name.
    const isTaken = get().subscribed.some((one) => one.owned && plain(one.name) === plain(name));
    if (isTaken) return refuse("duplicate_name");
    if (!CHANNEL_TYPES.includes(channelType)) return refuse("bad_channel_type");
    // Comes before any key is generated or saved, so that duress mode leaves no trace of a new
    // channel in the database.
    if (isDuress()) return OFFLINE;

    const step = guardSteps();
    const identity = generateChannelIdentity();
    const { channelId, channelEd25519Pub, channelEd25519Secret } = identity;
    const cek = generateCEK();
    // Whoever holds this can open the content key and derive the delivery token. The registration
    // below carries only the wrapped key and the hash of the token, never the capability itself.
    const capability = nacl.randomBytes(32);
    const manifest = newManifest(draft, identity, cek);
    const token = deriveChannelDeliveryToken(capability, channelId);
    const registration = {
      signedManifestBlob: serializeSignedManifest(
        manifest,
        signManifest(manifest, channelEd25519Secret),
      ),
      deliveryTokenHashB64: hashChannelDeliveryToken(token),
      channelType,
      contentKeyEnvelope: JSON.stringify(wrapCEK(cek, capability, channelId)),
    };
    // Swallows its own failure, so that the caller is told the error that led here and not one
    // from cleaning up.
    const giveUp = () => deleteChannel(channelId).catch(() => {});
    try {
      // First: the app may end before the relay answers, and only this key can end the channel then.
      await step(saveChannelSecrets(channelId, { cek, capability }));
      await step(saveChannelSigningKey(channelId, channelEd25519Secret));
    } catch (error) {
      // The first of the two saves may have succeeded before the second failed.
      await giveUp();
      return refuse(wordOf(error, "local_save_failed"));
    }
    try {
      await step(registerPublicChannel(registration));
    } catch (error) {
      // An ApiError is taken as the relay's refusal: no channel came about, and the local data can
      // go at once.
      if (error instanceof ApiError) await giveUp();
      // It may be there: its key stays until the relay has ended it.
      else if (!isDuress()) void endUnanswered(channelId, channelEd25519Secret, giveUp);
      return refuse(wordOf(error, "register_failed"));
    }

    const channel: SubscribedChannel = {
      channelId,
      name,
      description,
      channelType,
      owned: true,
      avatarHash,
      channelEd25519PubB64: toB64(channelEd25519Pub),
    };
    // Whatever shows the channel looks for the picture once, as soon as it has the hash.
    const shown = avatarUri ? { ...channel, avatarHash: null } : channel;
    set(({ subscribed }) => ({ subscribed: [...subscribed, shown] }));
    // Stores the entry with its hash already in, unlike the one just shown. Not awaited, and a
    // failure doesn't undo the creation, since the channel is registered by now.
    void saveChannelMeta(channelId, toChannelMeta(channel)).catch(() => {});
    if (avatarUri && avatarHash) {
      await step(showAvatar(channelId, channelEd25519Secret, avatarUri).catch(() => {}));
      // Only now does the list learn the hash, after the picture has had its chance to be cached.
      changeEntry(store, channelId, { avatarHash });
    }
    const approvalGated = channelType === "approval";
    // The invite of an approval channel holds no capability: its reader has to apply, and gets the
    // capability in a sealed envelope after being approved. For the other types the link alone is
    // enough to open the content key.
    const invite = buildInviteLink({
      channelId,
      channelEd25519Pub,
      capability: approvalGated ? null : capability,
      approvalGated,
    });
    return { ok: true, channelId, invite };
  },
});
