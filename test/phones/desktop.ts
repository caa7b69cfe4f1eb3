import { io, type Socket } from "socket.io-client";
import { openEnvelope } from "@/crypto/envelope";
import { type Identity, importIdentity } from "@/crypto/identity";
import { carriesMessage } from "@/crypto/innerEnvelope";
import { nacl } from "@/crypto/primitives";
import { initRatchet, type RatchetSession } from "@/crypto/ratchet";
import { type VaultKey, vault } from "@/crypto/vault";
import { performX3DHReceiver } from "@/crypto/x3dh";
import { bootPlatform } from "@/platform/boot";
import { Trial } from "@/socket/sessions/trial";
import type { WireEnvelope } from "@/types/wire";
import { fromB64, fromUtf8, toB64 } from "@/utils/encoding";
import type { Relay } from "../../relay/relay";
import { endLater } from "./started";

let desktops = 0;

/** The least that a desktop does: it shows its code, takes the identity over, and reads the copies. */
export async function startDesktop(relay: Relay, name: string) {
  await bootPlatform();
  const slot = `desktop${++desktops}`;
  await vault.unlock(slot);
  const { publicKey, secretKey } = nacl.box.keyPair();
  const pubKey = toB64(publicKey);
  const texts: string[] = [];
  const errors: string[] = [];
  const preKeys = new Map<number, VaultKey>();
  const sessions = new Map<string, RatchetSession>();
  let identity: Identity | null = null;
  let deviceId = "";

  const dial = (auth: object): Socket => {
    const url = `http://127.0.0.1:${relay.port}`;
    const socket = io(url, { transports: ["websocket"], forceNew: true, auth });
    endLater(async () => void socket.disconnect());
    return socket;
  };

  const keepPreKey = (spkId: number, secretB64: string): void =>
    void preKeys.set(spkId, vault.import(slot, "x25519prekey", fromB64(secretB64)).key);

  function read({ ciphertext, nonce }: WireEnvelope, own: Identity): void {
    const box = { ciphertextB64: ciphertext, nonceB64: nonce };
    const inner = openEnvelope(box, own.publicKey, own.secretKey);
    if (inner?.deviceSync) keepPreKey(inner.deviceSync.spkId, inner.deviceSync.spkSecretB64);
    if (!inner?.x3dh || !carriesMessage(inner)) return;
    const { aliceEKB64, spkId } = inner.x3dh;
    const spk = preKeys.get(spkId);
    if (!spk) return;
    const begin = () => {
      const rootKey = performX3DHReceiver(own, spk, null, own.publicKey, fromB64(aliceEKB64));
      const peerKey = fromB64(inner.ratchet.ratchetKeyB64);
      const pair = { publicKey: spk.publicKey, secretKey: spk };
      return initRatchet(slot, rootKey, peerKey, false, pair);
    };
    const opened = new Trial(inner, Number.POSITIVE_INFINITY).in(
      sessions.get(aliceEKB64) ?? begin(),
    );
    if (!opened) return;
    sessions.set(aliceEKB64, opened.session);
    texts.push(JSON.parse(JSON.parse(opened.text).inner).text);
  }

  let socket = dial({ desktopPubKey: pubKey, name });
  socket.on("device:linked", (keys: Record<string, string>) => {
    const { encryptedPayload = "", nonceB64 = "", mobilePubKey = "" } = keys;
    const [boxed, nonce, phoneKey] = [encryptedPayload, nonceB64, mobilePubKey].map(fromB64);
    const opened = boxed && nonce && phoneKey && nacl.box.open(boxed, nonce, phoneKey, secretKey);
    if (!opened) throw new Error("the keys aren't for this desktop");
    const payload = JSON.parse(fromUtf8(opened));
    const secrets = [payload.secretKeyB64, payload.signingSecretKeyB64].map(fromB64);
    identity = importIdentity(slot, secrets[0] as Uint8Array, secrets[1], Date.now());
    keepPreKey(payload.spkId, payload.spkSecretB64);
    deviceId = String(keys.deviceId);
    socket.disconnect();
    login();
  });
  await new Promise((resolve) => socket.once("connect", () => resolve(null)));

  /** As the identity, with the device id that the relay has given. */
  function login(): void {
    const own = identity;
    if (!own) throw new Error("not linked yet");
    socket = dial({ orvelId: own.orvelId, deviceId });
    socket.on("auth:challenge", ({ ephemeralPubKey, nonce, ciphertext }) => {
      const [key, iv, box] = [ephemeralPubKey, nonce, ciphertext].map(fromB64);
      const plain = key && iv && box && vault.boxOpen(own.secretKey, box, iv, key);
      socket.emit("auth:response", { plain: plain && toB64(plain) });
    });
    socket.on("envelope", (envelope: WireEnvelope) => {
      if (envelope.selfCopy) read(envelope, own);
    });
    socket.on("error_msg", ({ code }) => errors.push(code));
  }

  return {
    code: JSON.stringify({ v: 1, pubKey, relay: relay.onion }),
    pubKey,
    /** What the user has written elsewhere, oldest first. */
    texts,
    /** What the relay has refused. */
    errors,
    get orvelId() {
      return identity?.orvelId;
    },
    isConnected: () => socket.connected,
    disconnect: () => void socket.disconnect(),
    login,
  };
}
