/*
 * Runs the socket connections of identities, from the handshake to the delivery of envelopes. open
 * puts a lane under a challenge, or among the strangers until its identity is published; login
 * checks the answer, opens the full set of events and hands over what has waited. From then on,
 * send queues an envelope before emitting it, and the recipient's acknowledgement takes it off the
 * queue and turns into a notice for the sender. What a lane may send depends on lane.events, which
 * is replaced at each change of state.
 */
import sodium from "libsodium-wrappers-sumo";
import type { Socket } from "socket.io";
import { equalBytes, fromB64, toB64 } from "@/utils/encoding";
import { callEvents } from "./calls";
import type { Channels } from "./channels";
import { boxOf, type Envelope, endOf, sealedOf } from "./envelopes";
import { GroupKeys } from "./groupKeys";
import type { Identities } from "./identities";
import { bytesOf, type Fields, Refusal, textOf } from "./input";
import { type Answer, DONE, type LaneEvents, refuse, serveLane } from "./lane";
import { LinkedDevices } from "./linkedDevices";
import type { PreKeys } from "./prekeys";
import { sha256 } from "./signatures";
import type { TestControls } from "./testControls";

const CHALLENGE_BYTES = 32;

/** What every login tells about the app's versions. */
export interface AppVersions {
  latestVersion: string;
  minVersion: string;
}

/**
 * One connection; an identity may have several. The orvelId is a mere claim from the handshake
 * until login has succeeded.
 */
interface Lane {
  socket: Socket;
  orvelId: string;
  /** Tells a linked desktop from the phone; a phone has none at first. */
  deviceId: string;
  /** What it may send in its present state. */
  events: LaneEvents;
}

/**
 * Remembers the event name, so a later delivery goes out under the same event as the first.
 */
interface Waiting {
  event: "envelope" | "envelope:v2";
  envelope: Envelope;
  /** Hears when it has arrived. */
  sender: string;
  /** Epoch ms. */
  endsAt: number;
}

interface Notice {
  msgId: string;
  to: string;
}

/** The connections of the identities that live here, and the envelopes that wait for them. */
export class ControlLanes {
  /**
   * A set may be left empty when its last lane disconnects, so being present here does not mean
   * being online; ask lanesOf.
   */
  private readonly loggedIn = new Map<string, Set<Lane>>();
  /** Connected before their identity was published. */
  private readonly strangers = new Set<Lane>();
  /**
   * By recipient, in the order in which the envelopes came.
   */
  private readonly waiting = new Map<string, Waiting[]>();
  /** "msg:delivered" for senders who are away. */
  private readonly notices = new Map<string, Notice[]>();
  /**
   * By identity, the hash a sender's delivery token must match. A later registration replaces the
   * earlier one.
   */
  private readonly tokenHashes = new Map<string, string>();
  private readonly groupKeys = new GroupKeys();
  readonly devices: LinkedDevices;

  constructor(
    private readonly identities: Identities,
    private readonly prekeys: PreKeys,
    private readonly channels: Channels,
    private readonly controls: TestControls,
    private readonly now: () => number,
    private readonly app: AppVersions,
    private readonly takesIdsOnce = false,
  ) {
    this.devices = new LinkedDevices(now);
  }

  /**
   * The live maps, not copies. Lanes are left out, as they hang on open sockets.
   */
  get stored(): Map<string, unknown>[] {
    const { waiting, notices, tokenHashes, groupKeys, devices } = this;
    return [waiting, notices, tokenHashes, ...groupKeys.stored, ...devices.stored];
  }

  /**
   * Looks through the queues of all recipients, since envelopes are not indexed by id.
   */
  keeps(id: string): boolean {
    return [...this.waiting.values()].flat().some(({ envelope }) => envelope.id === id);
  }

  open(socket: Socket, handshake: Fields): void {
    const deviceId = handshake.deviceId === undefined ? "" : textOf(handshake, "deviceId");
    const lane: Lane = { socket, orvelId: textOf(handshake, "orvelId"), deviceId, events: {} };
    // Takes a function and not the events themselves, so that each replacement of lane.events
    // takes effect.
    serveLane(socket, this.controls, () => lane.events);
    // The lane is in one of the two sets at most; deleting it from the other does nothing.
    socket.on("disconnect", () => {
      this.strangers.delete(lane);
      this.loggedIn.get(lane.orvelId)?.delete(lane);
    });
    if (this.identities.get(lane.orvelId)) {
      this.challenge(lane);
    } else {
      // The connection stays open after this refusal, so that published can go on with it.
      this.strangers.add(lane);
      refuse(socket, "unknown_identity", "auth");
    }
  }

  /** Lets those in who waited for it, without another connection. */
  published(orvelId: string): void {
    for (const lane of this.strangers) {
      if (lane.orvelId !== orvelId) continue;
      this.strangers.delete(lane);
      this.challenge(lane);
    }
  }

  /**
   * Drops what waits for this identity. Envelopes it has sent to others stay in their queues.
   */
  forget(orvelId: string): void {
    for (const { socket } of this.lanesOf(orvelId)) socket.disconnect();
    for (const kept of [this.waiting, this.notices, this.tokenHashes]) kept.delete(orvelId);
    this.groupKeys.forget(orvelId);
    this.devices.forget(orvelId);
  }

  /**
   * Reaches the lanes that are logged in now; nothing is kept for an identity that is away.
   */
  push(orvelId: string, event: string, payload: unknown): void {
    for (const { socket } of this.lanesOf(orvelId)) socket.emit(event, payload);
  }

  /**
   * A copy, so a lane that disconnects during a loop does not change the list being walked.
   */
  private lanesOf(orvelId: string): Lane[] {
    return [...(this.loggedIn.get(orvelId) ?? [])];
  }

  /** Only the owner of the identity key can open the box. */
  private challenge(lane: Lane): void {
    // A new secret for each challenge, held nowhere but in the handler below, so an answer to an
    // earlier challenge doesn't fit.
    const secret = sodium.randombytes_buf(CHALLENGE_BYTES);
    const nonce = sodium.randombytes_buf(sodium.crypto_box_NONCEBYTES);
    const ephemeral = sodium.crypto_box_keypair();
    const identityKey = fromB64(this.identities.require(lane.orvelId).publicKey);
    const box = sodium.crypto_box_easy(secret, nonce, identityKey, ephemeral.privateKey);
    // Set before the challenge goes out, so the response finds its handler.
    lane.events = { "auth:response": (payload) => this.login(lane, payload, secret) };
    lane.socket.emit("auth:challenge", {
      ephemeralPubKey: toB64(ephemeral.publicKey),
      nonce: toB64(nonce),
      ciphertext: toB64(box),
    });
  }

  private login(lane: Lane, payload: Fields, secret: Uint8Array): Answer {
    const { socket, orvelId } = lane;
    // One try for each challenge: whatever comes of this answer, even a malformed one, a second
    // response finds no handler.
    lane.events = {};
    const isOwner = equalBytes(bytesOf(payload, "plain"), secret);
    // "device_revoked" is told only to someone who has opened the box; a wrong answer gets
    // "auth_failed" in either case.
    if (!isOwner || this.devices.isRevoked(lane.deviceId)) {
      refuse(socket, isOwner ? "device_revoked" : "auth_failed", "auth:response");
      socket.disconnect();
      return DONE;
    }
    lane.events = this.eventsOf(lane);
    // From here on send reaches this lane directly. Nothing below awaits, so a new envelope can't
    // get in between the older ones.
    this.loggedIn.set(orvelId, (this.loggedIn.get(orvelId) ?? new Set()).add(lane));
    socket.emit("auth:ok", { opkCount: this.prekeys.count(orvelId), app: this.app });
    for (const { event, envelope, endsAt } of this.waiting.get(orvelId) ?? []) {
      // Stays in the queue after being sent, because only "envelope:ack" removes it. At exactly
      // endsAt it is no longer sent.
      if (endsAt > this.now()) socket.emit(event, envelope);
    }
    for (const notice of this.notices.get(orvelId) ?? []) socket.emit("msg:delivered", notice);
    // Notices are not acknowledged, so they go once and the first lane to log in takes them all.
    this.notices.delete(orvelId);
    for (const keys of this.groupKeys.waitingFor(orvelId)) socket.emit("group:rekey_dist", keys);
    for (const copy of this.devices.takeMissed(orvelId, lane.deviceId)) {
      socket.emit("envelope", copy);
    }
    return DONE;
  }

  /**
   * The handlers take the sender from the lane, which has proved its identity, and not from the
   * payload.
   */
  private eventsOf(lane: Lane): LaneEvents {
    const { orvelId, socket } = lane;
    return {
      envelope: (payload) => {
        const from = this.identities.told(orvelId);
        const envelope = boxOf(payload, this.now());
        // The relay's own values come after the spread, so they win over fields of the same names
        // in the envelope.
        const signed = { ...envelope, from: orvelId, senderPublicKeyB64: from.publicKey };
        if (payload.selfCopy) return this.copy(lane, signed);
        return this.send(orvelId, "envelope", signed, endOf(payload, this.now()));
      },
      "envelope:v2": (payload) => {
        const envelope = sealedOf(payload, this.now());
        // The token is optional, but one that is given must match. A recipient who has registered
        // none has no hash here, so any token for them is refused.
        if (payload.deliveryToken !== undefined) {
          const hash = toB64(sha256(textOf(payload, "deliveryToken")));
          if (this.tokenHashes.get(envelope.to) !== hash) throw new Refusal("bad_delivery_token");
        }
        return this.send(orvelId, "envelope:v2", envelope, endOf(payload, this.now()));
      },
      "envelope:ack": (payload) => {
        // Searches only the queue of the identity that acknowledges, so nobody can clear another's
        // envelopes.
        this.arrived(orvelId, textOf(payload, "id"));
        return DONE;
      },
      "deliveryToken:register": (payload) => {
        // Checks for 32 bytes, but the text is what is stored, since "envelope:v2" compares base64
        // text.
        bytesOf(payload, "tokenHashB64", 32);
        this.tokenHashes.set(orvelId, textOf(payload, "tokenHashB64"));
        return DONE;
      },
      "prekeys:upload": (payload) => {
        this.prekeys.store(orvelId, payload);
        return DONE;
      },
      "prekeys:fetch": (payload) => ({
        ok: true,
        bundle: this.prekeys.takeBundle(textOf(payload, "orvelId")),
      }),
      "group:rekey": (payload) => {
        // Those who are away are passed over here and served at login, from waitingFor.
        for (const [recipient, keys] of this.groupKeys.take(payload)) {
          for (const { socket } of this.lanesOf(recipient)) socket.emit("group:rekey_dist", keys);
        }
        return DONE;
      },
      "group:rekey_drain_ack": (payload) => {
        this.groupKeys.taken(orvelId, textOf(payload, "distId"));
        return DONE;
      },
      "push:unregister": (payload) => {
        textOf(payload, "token");
        return DONE;
      },
      ...callEvents(socket, (to, event, signal) => {
        // push does nothing for an identity that is away, so the count of lanes tells the caller
        // whether anyone could hear the signal.
        this.push(to, event, signal);
        return this.lanesOf(to).length > 0;
      }),
      ...this.channels.eventsOf(orvelId),
      ...this.devices.eventsOf(orvelId, (revoked) => {
        // Closes the lanes of the revoked device and leaves the identity's other devices
        // connected.
        for (const { deviceId, socket } of this.lanesOf(orvelId)) {
          if (deviceId === revoked) socket.disconnect();
        }
      }),
    };
  }

  /** Kept until the recipient acknowledges it, and delivered again at each login before that. */
  private send(
    sender: string,
    event: Waiting["event"],
    envelope: Envelope,
    endsAt: number,
  ): Answer {
    const { to } = envelope;
    if (!this.identities.get(to)) throw new Refusal("unknown_recipient");
    const waiting = this.waiting.get(to) ?? [];
    const isKnown = waiting.some((one) => one.envelope.id === envelope.id);
    // Without takesIdsOnce the same id is queued again, and each acknowledgement then removes one
    // entry. With it, a repeat is answered as done and not delivered a second time.
    if (this.takesIdsOnce && isKnown) return DONE;
    // Queued before it is emitted, so an acknowledgement finds it however soon it comes.
    this.waiting.set(to, [...waiting, { event, envelope, sender, endsAt }]);
    // With 2 copies each lane hears the envelope twice. With 0 it is only queued and goes out at
    // the next login.
    for (let copies = this.controls.takeCopies(); copies > 0; copies--) {
      for (const { socket } of this.lanesOf(to)) socket.emit(event, envelope);
    }
    return DONE;
  }

  /** For the sender's other devices. Linked ones get it later when they are away. */
  private copy(from: Lane, envelope: Envelope): Answer {
    // The relay can read the address but not the content, so it holds self copies to the sender's
    // own identity.
    if (envelope.to !== from.orvelId) throw new Refusal("self_copy_to_other");
    const copy: Envelope = { ...envelope, selfCopy: true };
    const lanes = this.lanesOf(from.orvelId);
    for (const lane of lanes) {
      if (lane !== from) lane.socket.emit("envelope", copy);
    }
    // Tells which devices are connected and need no kept copy. The sending device counts among
    // them.
    this.devices.keep(from.orvelId, copy, (id) => lanes.some(({ deviceId }) => deviceId === id));
    return DONE;
  }

  private arrived(recipient: string, id: string): void {
    const waiting = this.waiting.get(recipient) ?? [];
    const at = waiting.findIndex(({ envelope }) => envelope.id === id);
    // Edits the stored array in place. The check for -1 matters, because splice(-1, 1) would take
    // out the last envelope.
    const [arrived] = at < 0 ? [] : waiting.splice(at, 1);
    // A repeated acknowledgement ends here, so the sender gets no second notice.
    if (!arrived) return;
    const notice = { msgId: id, to: recipient };
    const lanes = this.lanesOf(arrived.sender);
    for (const { socket } of lanes) socket.emit("msg:delivered", notice);
    // A notice is kept only when none of the sender's lanes could hear it; login hands it over
    // later.
    if (lanes.length > 0) return;
    const notices = this.notices.get(arrived.sender) ?? [];
    this.notices.set(arrived.sender, [...notices, notice]);
  }
}
