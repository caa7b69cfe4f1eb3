/*
 * Plays the app's part against a relay on the loopback address, with fresh keys for each client.
 * Registering asks for a challenge, solves it, posts the identity and then posts prekeys signed
 * with the same key; logging in opens a socket and proves that the client holds the box key. The
 * keys live in the closure of one client, so two clients share nothing but the relay. Mailboxes
 * and envelopes are made apart from a client, since they need none of its keys.
 */
import sodium from "libsodium-wrappers-sumo";
import { io, type Socket } from "socket.io-client";
import { deriveOrvelId } from "@/crypto/orvelId";
import { toB64, utf8 } from "@/utils/encoding";
import { leadingZeroBits, type WorkChallenge } from "./proofOfWork";
import type { Relay } from "./relay";
import { sha256 } from "./signatures";

/** A client in its barest form, which can also do what the app never would. */
export function createClient(relay: Relay) {
  const box = sodium.crypto_box_keypair();
  const signing = sodium.crypto_sign_keypair();
  const orvelId = deriveOrvelId(box.publicKey);
  const base = `http://127.0.0.1:${relay.port}`;

  const sign = (message: Uint8Array) =>
    toB64(sodium.crypto_sign_detached(message, signing.privateKey));

  async function call(route: string, body?: unknown) {
    const [method, path] = route.split(" ");
    // A string goes out as it stands, so a test can send text that isn't JSON. GET must have no
    // body, or fetch throws.
    const text = body === undefined || typeof body === "string" ? body : JSON.stringify(body);
    const response = await fetch(`${base}${path}`, { method, body: text });
    return { status: response.status, body: await response.json() };
  }

  async function work(path: string) {
    const { body } = await call(`GET ${path}`);
    return { powChallenge: body.challenge, powNonce: solve(body) };
  }

  function signedRequest(purpose: string, ts = Date.now()) {
    // The number of the half minute is signed, not `ts` itself: 59,999 gives 1 and 60,000 gives 2.
    // The divisor must equal SIGNED_WINDOW_MS, or the relay checks another message.
    return { ts, sig: sign(utf8(`${orvelId}:${purpose}:${Math.floor(ts / 30_000)}`)) };
  }

  function preKeys(count: number) {
    const { publicKey } = sodium.crypto_box_keypair();
    const signedPreKey = {
      keyId: 1,
      publicKeyB64: toB64(publicKey),
      signatureB64: sign(publicKey),
    };
    // Ids run from 1 to `count`, so a second call gives the same ids with new keys.
    const oneTimePreKeys = Array.from({ length: count }, (_, i) => ({
      keyId: i + 1,
      publicKeyB64: toB64(sodium.crypto_box_keypair().publicKey),
    }));
    return { signedPreKey, oneTimePreKeys };
  }

  const identity = () => ({
    orvelId,
    publicKey: toB64(box.publicKey),
    signingPublicKey: toB64(signing.publicKey),
  });

  return {
    orvelId,
    call,
    work,
    identity,
    signedRequest,
    preKeys,
    async register(): Promise<void> {
      await call("POST /identity", { ...identity(), ...(await work("/identity/challenge")) });
      const signed = signedRequest("prekeys");
      await call("POST /prekeys", { orvelId, ...signed, ...preKeys(2) });
    },
    /** Answers the relay's challenge; resolves after the login. */
    async login(onEnvelope?: (envelope: Record<string, unknown>) => void): Promise<Socket> {
      const socket = io(base, { transports: ["websocket"], forceNew: true, auth: { orvelId } });
      socket.on("auth:challenge", ({ ephemeralPubKey, nonce, ciphertext }) => {
        const [key, iv, text] = [ephemeralPubKey, nonce, ciphertext].map((value) =>
          Buffer.from(value, "base64"),
        ) as [Buffer, Buffer, Buffer];
        const plain = sodium.crypto_box_open_easy(text, iv, key, box.privateKey);
        socket.emit("auth:response", { plain: toB64(plain) });
      });
      // Set before the wait for the login, so that an envelope pushed right after it isn't missed.
      socket.onAny((event: string, payload) => {
        if (event.startsWith("envelope")) onEnvelope?.(payload);
      });
      // Nothing rejects here: after a refused login this waits until the test's own time limit.
      await new Promise((resolve) => socket.once("auth:ok", resolve));
      return socket;
    },
  };
}

export function solve({ challenge, difficulty }: WorkChallenge): string {
  // Tries up to 16,777,216 nonces of eight hex digits; 255 becomes "000000ff". A difficulty of 12
  // takes about 4,096 tries.
  for (let n = 0; n < 1 << 24; n++) {
    const nonce = n.toString(16).padStart(8, "0");
    if (leadingZeroBits(sha256(`${challenge}${nonce}`)) >= difficulty) return nonce;
  }
  throw new Error("no solution");
}

/** Keys of a mailbox, with the proof for a nonce. */
export function createMailbox() {
  // The id is cut from the key's hash just as mailboxClaimOf cuts it; another length would be
  // refused as forged.
  const { publicKey, privateKey } = sodium.crypto_sign_keypair();
  return {
    claim: {
      mailboxId: toB64(sha256(publicKey).subarray(0, 16)),
      mailboxSignPubKey: toB64(publicKey),
    },
    prove: (nonce: string) =>
      toB64(sodium.crypto_sign_detached(Buffer.from(nonce, "base64"), privateKey)),
  };
}

export const sealed = (id: string, to: string) => ({
  id,
  to,
  ciphertext: toB64(new Uint8Array(48)),
  nonce: toB64(new Uint8Array(24)),
  epk: toB64(new Uint8Array(32)),
});
