/*
 * Keeps the channels of the relay in one map, which the HTTP routes and the socket events share.
 * Routes register a channel; after that, members join, post and pull over their lane, while owners
 * send signed orders that are checked against the key from the registration. Posts and signed
 * orders are pushed to followers at once. The orders are also recorded, and pull repeats them to
 * whoever starts a new load. A deleted channel stays in the map, so its followers can still be
 * told about it.
 */
import {
  verifyApprove,
  verifyBan,
  verifyChannelDeliveryToken,
  verifyDelete,
  verifyPendingList,
  verifyTombstone,
} from "@/crypto/channels";
import { parseRecord } from "@/utils/json";
import {
  applicationOf,
  type Channel,
  needSignature,
  PAGE_POSTS,
  pageAfter,
} from "./channels/channel";
import { channelRoutes } from "./channels/routes";
import { bytesOf, type Fields, numberOf, Refusal, textOf } from "./input";
import { type Answer, DONE, type LaneEvents } from "./lane";

/**
 * Counts decoded bytes, not the longer base64 text; exactly 65,536 still pass.
 */
const MAX_POST_BYTES = 64 << 10;
const MAX_RECORD_LENGTH = 10_000;

/** By channel id: the last post of the page that the app has got. The next one goes on from there. */
type Loads = Map<string, number>;

/**
 * The feeds that live on this relay. It sees who follows and who posts, but not what: owners and
 * members hold the same token, so who may post is for the apps to judge.
 */
export class Channels {
  /**
   * Must stand above stored and routes, whose initialisers read it. A tombstone leaves the entry
   * in place, so the id can't be registered again.
   */
  private readonly channels = new Map<string, Channel>();
  /** What a backup of the relay holds. */
  readonly stored = [this.channels];

  constructor(
    private readonly readBlob: (id: string) => Uint8Array | undefined,
    private readonly push: (orvelId: string, event: string, payload: unknown) => void,
    private readonly now: () => number,
    private readonly pagePosts = PAGE_POSTS,
  ) {}

  /**
   * Also gives deleted channels, for pull and check_approval, which have their own answers for
   * them.
   */
  private known(id: string): Channel {
    const channel = this.channels.get(id);
    if (!channel) throw new Refusal("not_found", 404);
    return channel;
  }

  /** Fails for one that its owner has deleted. */
  private find(id: string): Channel {
    const channel = this.known(id);
    if (channel.isDeleted) throw new Refusal("not_found", 404);
    return channel;
  }

  /**
   * Checks the token before the ban, so "banned" is told only to holders of the token. Whoever
   * passes becomes a follower, so a first post has the same effect on followers as a join.
   */
  private asMember(orvelId: string, payload: Fields): Channel {
    const channel = this.find(textOf(payload, "channelId"));
    const token = textOf(payload, "deliveryToken");
    if (!verifyChannelDeliveryToken(token, channel.deliveryTokenHash)) {
      throw new Refusal("bad_delivery_token");
    }
    if (channel.banned.has(orvelId)) throw new Refusal("banned");
    channel.followers.add(orvelId);
    return channel;
  }

  /**
   * The sender is not left out: a member that follows hears its own post too.
   */
  private tellAll({ followers }: Channel, event: string, payload: object): void {
    for (const follower of followers) this.push(follower, event, payload);
  }

  /** Also for those who ask later. */
  private announce(channel: Channel, event: string, payload: object): void {
    // The text is the identity of a record: the same event with the same fields and signature, in
    // the same order, counts as already told. A ban sent twice is thus stored and pushed once.
    const record = JSON.stringify([event, payload]);
    if (channel.signed.has(record)) return; // whoever has heard it can say it again
    channel.signed.set(record, { event, payload });
    this.tellAll(channel, event, payload);
  }

  /**
   * Works on the same map, so a channel registered over HTTP is open to the lane events at once.
   * The arrows look things up on this when a request comes, not while the class is being set up.
   */
  readonly routes = channelRoutes({
    channels: this.channels,
    find: (id) => this.find(id),
    readBlob: (id) => this.readBlob(id),
  });

  /** Of an identity that has just logged in. */
  eventsOf(orvelId: string): LaneEvents {
    // Lives as long as this one login. After another login the first pull counts as a new load and
    // brings the signed records again.
    const loads: Loads = new Map();
    return {
      "pubchannel:join": (payload) => {
        const { contentKeyEnvelope, manifest } = this.asMember(orvelId, payload);
        return { ok: true, contentKeyEnvelope, manifest };
      },
      "pubchannel:msg": (payload) => this.post(orvelId, payload),
      "pubchannel:pull": (payload) => this.pull(orvelId, payload, loads),
      ...this.ownerEvents(),
      "pubchannel:apply": (payload) => {
        const channel = this.find(textOf(payload, "channelId"));
        if (channel.banned.has(orvelId)) throw new Refusal("banned");
        // Called for its check of the 32 bytes. The text is what is kept, because applicationOf
        // compares text.
        bytesOf(payload, "joinEpk", 32);
        const joinEpk = textOf(payload, "joinEpk");
        // Replaces an earlier application along with its answer, so an approved identity that
        // applies again is pending once more.
        channel.applications.set(orvelId, { joinEpk, createdAt: this.now(), envelope: null });
        return DONE;
      },
      "pubchannel:check_approval": (payload) => {
        // A deleted channel gives the status "not_found" here, where find would refuse the call;
        // an id that was never registered is still refused.
        const channel = this.known(textOf(payload, "channelId"));
        const found = applicationOf(channel, textOf(payload, "joinEpk"));
        if (!found || channel.isDeleted) return { ok: true, status: "not_found" };
        const [, { envelope }] = found;
        return envelope === null
          ? { ok: true, status: "pending" }
          : { ok: true, status: "approved", envelope };
      },
    };
  }

  private post(orvelId: string, payload: Fields): Answer {
    const channel = this.asMember(orvelId, payload);
    if (bytesOf(payload, "ciphertext").length > MAX_POST_BYTES) throw new Refusal("too_large");
    bytesOf(payload, "nonce", 24);
    // The number is the index in posts, and pageAfter slices by it. Posts must therefore only be
    // appended; a deletion is announced and leaves the post in its place.
    const post = {
      seqNum: channel.posts.length,
      ciphertext: String(payload.ciphertext),
      nonce: textOf(payload, "nonce"),
    };
    channel.posts.push(post);
    this.tellAll(channel, "pubchannel:msg", { channelId: channel.id, ...post });
    return DONE;
  }

  /** Whoever was away learns in no other way what the owner has done: once a load, not with each page. */
  private pull(orvelId: string, payload: Fields, loads: Loads): Answer {
    const channel = this.known(textOf(payload, "channelId"));
    // -1 stands for the beginning, as numbers start at 0. So -5 becomes -1, and 3.7 becomes 3.
    const sinceSeqNum = Math.max(-1, Math.floor(numberOf(payload, "sinceSeqNum")));
    // A pull that starts where the last page ended goes on with the same load. With 203 posts,
    // pull(-1) notes 199, pull(199) notes 202, and pull(202) finds an empty page and notes
    // nothing, so a further pull(202) is a new load.
    if (loads.get(channel.id) !== sinceSeqNum) {
      for (const { event, payload } of channel.signed.values()) {
        this.push(orvelId, event, payload);
      }
    }
    loads.delete(channel.id);
    // Stands after the pushes, so the banned and the followers of a deleted channel still learn
    // why they get no posts. It also returns before they could be made followers.
    if (channel.isDeleted || channel.banned.has(orvelId)) return { ok: true, posts: [] };
    channel.followers.add(orvelId);
    const posts = pageAfter(channel, sinceSeqNum, this.pagePosts);
    const last = posts.at(-1);
    if (last) loads.set(channel.id, last.seqNum);
    return { ok: true, posts };
  }

  /**
   * The signature alone shows who the owner is; the identity of the lane plays no part. Each
   * handler verifies before it changes or announces anything.
   */
  private ownerEvents(): LaneEvents {
    return {
      "pubchannel:delete": (payload) => {
        const channel = this.find(textOf(payload, "channelId"));
        const seqNum = numberOf(payload, "seqNum");
        // Others are signed with the same bytes, and would be as many records.
        if (!Number.isSafeInteger(seqNum)) throw new Refusal("malformed:seqNum");
        const signature = bytesOf(payload, "sig", 64);
        needSignature(verifyDelete(channel.id, seqNum, signature, channel.publicKey));
        const { sig } = payload;
        // Passes the signature on as it came, so that apps can check the deletion for themselves.
        this.announce(channel, "pubchannel:delete", { channelId: channel.id, seqNum, sig });
        return DONE;
      },
      "pubchannel:ban": (payload) => {
        const channel = this.find(textOf(payload, "channelId"));
        const banRecord = textOf(payload, "banRecord", MAX_RECORD_LENGTH);
        const signature = bytesOf(payload, "banSig", 64);
        needSignature(verifyBan(channel.id, banRecord, signature, channel.publicKey));
        // Read after the signature has been checked over the exact text, and before the
        // announcement, so a failure here leaves nothing recorded.
        const banned = textOf(parseRecord(banRecord) ?? {}, "banned");
        const { banSig } = payload;
        // Must come before the removal from followers, or the banned one would not hear of its ban
        // live.
        this.announce(channel, "pubchannel:ban", { channelId: channel.id, banRecord, banSig });
        channel.banned.add(banned);
        channel.followers.delete(banned);
        channel.applications.delete(banned);
        return DONE;
      },
      "pubchannel:tombstone": (payload) => {
        const channel = this.find(textOf(payload, "channelId"));
        const ts = numberOf(payload, "ts");
        const signature = bytesOf(payload, "sig", 64);
        needSignature(verifyTombstone(channel.id, ts, signature, channel.publicKey));
        const { sig } = payload;
        this.announce(channel, "pubchannel:tombstone", { channelId: channel.id, ts, sig });
        // From here on find refuses this channel, so a second tombstone gets "not_found". The
        // signed records stay for pull; the posts go.
        channel.isDeleted = true;
        channel.posts = [];
        return DONE;
      },
      "pubchannel:pending": (payload) => {
        const channel = this.find(textOf(payload, "channelId"));
        const signature = bytesOf(payload, "sig", 64);
        const ts = numberOf(payload, "ts");
        needSignature(verifyPendingList(channel.id, ts, signature, channel.publicKey));
        // Leaves out those already approved. The owner gets keys and times, but not the identities
        // behind them.
        const waiting = [...channel.applications.values()].filter((one) => one.envelope === null);
        const pending = waiting.map(({ joinEpk, createdAt }) => ({ joinEpk, createdAt }));
        return { ok: true, pending };
      },
      "pubchannel:approve": (payload) => {
        const channel = this.find(textOf(payload, "channelId"));
        const joinEpk = textOf(payload, "joinEpk");
        const signature = bytesOf(payload, "sig", 64);
        const ts = numberOf(payload, "ts");
        needSignature(verifyApprove(channel.id, joinEpk, ts, signature, channel.publicKey));
        // Fails if the applicant has meanwhile applied with another key, since the older
        // application is gone.
        const found = applicationOf(channel, joinEpk);
        if (!found) throw new Refusal("not_found");
        const [applicant, application] = found;
        // A dropped application reads as "not_found" when the applicant checks, just as if there
        // had been none.
        if (payload.envelope === "")
          channel.applications.delete(applicant); // refused
        else application.envelope = textOf(payload, "envelope");
        return DONE;
      },
    };
  }
}
