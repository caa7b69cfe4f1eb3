/*
 * Links desktops to an identity and keeps copies of mail for those that are away. A desktop first
 * waits with the public key from its code; the phone's approval names that key, hands over the
 * sealed keys and turns the desktop into a device with an id. From then on copies are kept, handed
 * out and dropped by that id until it is revoked.
 */
import { randomUUID } from "node:crypto";
import type { Socket } from "socket.io";
import type { Envelope } from "./envelopes";
import { bytesOf, type Fields, Refusal, textOf } from "./input";
import { DONE, type LaneEvents } from "./lane";

const KEY_BYTES = 32;
const NONCE_BYTES = 24;
const MAX_NAME_LENGTH = 100;
const MAX_MISSED = 1000;

interface Desktop {
  socket: Socket;
  /** In its code, which the phone reads. */
  publicKeyB64: string;
  name: string;
}

interface LinkedDevice {
  id: string;
  name: string;
  /** Epoch ms. */
  linkedAt: number;
  /** Copies that came while it was away. */
  missed: Envelope[];
}

/** Desktops that log in as somebody's identity, and those that still wait for its keys. */
export class LinkedDevices {
  private readonly waiting = new Set<Desktop>();
  private readonly linked = new Map<string, LinkedDevice[]>();
  readonly stored = [this.linked];
  /**
   * Ids stay here for good, so a revoked device is still recognised after its entry is gone.
   */
  private readonly revoked = new Set<string>();

  constructor(private readonly now: () => number) {}

  /** For a desktop that shows its code. Whose identity it gets stands in what the phone sealed. */
  wait(socket: Socket, handshake: Fields): void {
    // Checks the decoded length only. What is kept is the text itself, since an approval is
    // matched by comparing texts.
    bytesOf(handshake, "desktopPubKey", KEY_BYTES);
    const publicKeyB64 = textOf(handshake, "desktopPubKey");
    const desktop = { socket, publicKeyB64, name: textOf(handshake, "name", MAX_NAME_LENGTH) };
    this.waiting.add(desktop);
    socket.on("disconnect", () => this.waiting.delete(desktop));
  }

  isRevoked(deviceId: string): boolean {
    return this.revoked.has(deviceId);
  }

  /** Of a device that was away; they are handed out once. */
  takeMissed(orvelId: string, deviceId: string): Envelope[] {
    // The splice empties the device's own list while returning it, so a second call gives nothing.
    // Unknown identities and devices give an empty list.
    return (
      this.linked
        .get(orvelId)
        ?.find(({ id }) => id === deviceId)
        ?.missed.splice(0) ?? []
    );
  }

  keep(orvelId: string, copy: Envelope, isThere: (deviceId: string) => boolean): void {
    for (const { id, missed } of this.linked.get(orvelId) ?? []) {
      // A device that is connected gets no copy here, or it would see the same envelope again at
      // its next login.
      if (isThere(id)) continue;
      missed.push(copy);
      // The oldest copy makes room: the 1001st pushes out the first.
      if (missed.length > MAX_MISSED) missed.shift();
    }
  }

  forget(orvelId: string): void {
    this.linked.delete(orvelId);
  }

  eventsOf(orvelId: string, onRevoked: (deviceId: string) => void): LaneEvents {
    const listed = () => this.linked.get(orvelId) ?? [];
    return {
      "device:list": () => ({
        ok: true,
        devices: listed().map(({ id, name, linkedAt }) => ({ id, name, linkedAt })),
      }),
      "device:link:approve": (payload) => {
        bytesOf(payload, "nonceB64", NONCE_BYTES);
        bytesOf(payload, "mobilePubKey", KEY_BYTES);
        const key = textOf(payload, "desktopPubKey");
        // Several connections may wait with the same key. They all get the same keys and device
        // id, and count as one device.
        const desktops = [...this.waiting].filter(({ publicKeyB64 }) => publicKeyB64 === key);
        const [first] = desktops;
        if (!first) throw new Refusal("desktop_not_found");
        const id = randomUUID();
        // The payload is passed on as it came; only the nonce and the phone's key were checked for
        // their length.
        const { encryptedPayload, nonceB64, mobilePubKey } = payload;
        for (const desktop of desktops) {
          this.waiting.delete(desktop);
          const keys = { deviceId: id, encryptedPayload, nonceB64, mobilePubKey };
          desktop.socket.emit("device:linked", keys);
        }
        const device = { id, name: first.name, linkedAt: this.now(), missed: [] };
        // Builds a new list, which also serves an identity that had no device yet.
        this.linked.set(orvelId, [...listed(), device]);
        return DONE;
      },
      "device:revoke": (payload) => {
        const deviceId = textOf(payload, "deviceId");
        const others = listed().filter(({ id }) => id !== deviceId);
        // Equal lengths mean that nothing was filtered out: the id is not one of this identity's
        // devices.
        if (others.length === listed().length) throw new Refusal("not_found");
        this.revoked.add(deviceId);
        this.linked.set(orvelId, others);
        // Called last, so that whoever is told already finds the device revoked and off the list.
        onRevoked(deviceId);
        return DONE;
      },
    };
  }
}
