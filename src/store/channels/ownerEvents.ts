import { verifyBan, verifyDelete, verifyTombstone } from "@/crypto/channels";
import type { Identity } from "@/crypto/identity";
import { saveBannedMembers } from "@/crypto/publicChannelStore";
import { tryFromB64 } from "@/utils/encoding";
import { isCount, isNumber, isText, parseRecord } from "@/utils/json";
import { hideBanned, hideDeleted } from "./feeds";
import { guardSteps } from "./guards";
import { type ChannelEvents, channelRelay } from "./relay";
import { endChannel } from "./removal";
import type { ChannelsStore } from "./state";
import { toldBans, toldDeletions } from "./told";

/** What the relay tells of an owner. It holds only when the channel's own key has signed it. */

interface BanRecord {
  banned: string;
  ts: number;
  channelId: string;
}

export function parseBanRecord(text: unknown, expectedId: string): BanRecord | null {
  const { banned, ts, channelId } = (isText(text) && parseRecord(text)) || {};
  return isText(banned) && banned !== "" && isNumber(ts) && channelId === expectedId
    ? { banned, ts, channelId: expectedId }
    : null;
}

/** The author's posts are gone, and stay away. */
export async function applyBan(
  store: ChannelsStore,
  channelId: string,
  member: string,
): Promise<void> {
  const step = guardSteps();
  const { banned } = store.getState();
  const before = banned[channelId] ?? [];
  const members = before.includes(member) ? before : [...before, member];
  store.setState(({ banned }) => ({ banned: { ...banned, [channelId]: members } }));
  await step(saveBannedMembers(channelId, members)).catch(() => {});
  await hideBanned(store, channelId);
}

/**
 * Deletions count only for the channel that is being loaded, or is open: in other feeds a number may still
 * belong to a post that the relay has lost. Their next load hears them again.
 */
export function listenToOwner(
  store: ChannelsStore,
  identity: Identity,
  loadedId: string | undefined,
): () => void {
  const relay = channelRelay();
  const find = (id: string) => store.getState().subscribed.find((one) => one.channelId === id);
  const keyOf = (id: string) => tryFromB64(find(id)?.channelEd25519PubB64, 32);

  async function onDelete({ channelId, seqNum, sig }: ChannelEvents["pubchannel:delete"]) {
    const told = toldDeletions(channelId);
    if (channelId !== loadedId || !isCount(seqNum) || told.has(seqNum)) return;
    const [key, signature] = [keyOf(channelId), tryFromB64(sig)];
    if (!key || !signature || !verifyDelete(channelId, seqNum, signature, key)) return;
    told.add(seqNum);
    // A load finds out first which posts the relay still has.
    if (!store.getState().loading.includes(channelId)) await hideDeleted(store, channelId);
  }

  async function onBan({ channelId, banRecord, banSig }: ChannelEvents["pubchannel:ban"]) {
    const record = parseBanRecord(banRecord, channelId);
    if (!record) return;
    toldBans(channelId).add(record.banned);
    const isOwn = record.banned === identity.orvelId; // another profile may have heard of it before
    if (!isOwn && store.getState().banned[channelId]?.includes(record.banned)) return;
    const [key, signature] = [keyOf(channelId), tryFromB64(banSig)];
    if (!key || !signature || !verifyBan(channelId, String(banRecord), signature, key)) return;
    if (!isOwn) await applyBan(store, channelId, record.banned);
    else if (!find(channelId)?.owned) await endChannel(store, channelId, "banned");
  }

  async function onTombstone({ channelId, ts, sig }: ChannelEvents["pubchannel:tombstone"]) {
    const [key, signature] = [keyOf(channelId), tryFromB64(sig)];
    if (!isCount(ts) || !key || !signature) return;
    if (verifyTombstone(channelId, ts, signature, key)) {
      await endChannel(store, channelId, "deleted");
    }
  }

  /** What can't be stored now comes again with the next pull. */
  const quietly =
    <Event>(take: (event: Event) => Promise<void>) =>
    (event: Event) =>
      void take(event).catch(() => {});
  const detachers = [
    relay.onPubchannelDelete(quietly(onDelete)),
    relay.onPubchannelBan(quietly(onBan)),
    relay.onPubchannelTombstone(quietly(onTombstone)),
  ];
  return () => {
    for (const detach of detachers) detach();
  };
}
