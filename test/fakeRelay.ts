/*
 * Plays a home relay and the people behind it within the test's process. `addPeer` makes an
 * identity, keeps it in a map of this module and saves its public side as a contact; `preKeysOf`
 * later finds the signing key in that map. `logInToFakeRelay` sets a FakeSocket as the app's relay
 * socket, which answers through `preKeysOf` or the test's own function.
 */
import { createIdentity, type Identity } from "@/crypto/identity";
import { nacl } from "@/crypto/primitives";
import { vault } from "@/crypto/vault";
import { saveContact } from "@/db/local";
import { setLoggedIn, setRelaySocket } from "@/socket/relaySocket";
import "@/start/hookOwners";
import { useContacts } from "@/store/contacts";
import type { Contact } from "@/types/contact";
import type { WireEnvelope } from "@/types/wire";
import { toB64 } from "@/utils/encoding";
import { FakeSocket } from "./fakeSocket";

/** Someone whose phone is off; the relay has a signed prekey of theirs. */
export async function addPeer(fields: Partial<Contact> = {}): Promise<Contact> {
  await vault.unlock("self");
  const peer = createIdentity();
  peers.set(peer.orvelId, peer);
  // `fields` come last and win. Another `orvelId` given there would not be found in `peers`, and
  // its prekeys would be refused as unknown.
  const contact = {
    orvelId: peer.orvelId,
    publicKeyB64: peer.publicKeyB64,
    signingPublicKeyB64: peer.signingPublicKeyB64,
    name: peer.orvelId,
    verified: false,
    addedAt: Date.now(),
    ...fields,
  };
  // Saved first, so that the contact is there when the store hydrates.
  await saveContact(contact);
  await useContacts.getState().hydrate();
  return contact;
}

/**
 * Never emptied, so peers of earlier tests stay known as long as this module is loaded.
 */
const peers = new Map<string, Identity>();

/** The relay's answer to who asks for someone's prekeys. */
export function preKeysOf(orvelId: unknown) {
  const peer = peers.get(String(orvelId));
  if (!peer) return { ok: false, error: "unknown_identity" };
  // A new pair at each request, whose secret half is dropped: one can encrypt to this prekey, but
  // nobody here can decrypt it. The signature fits the signing key that `addPeer` put into the
  // contact.
  const { publicKey } = nacl.box.keyPair();
  const signatureB64 = toB64(vault.sign(peer.signingSecretKey, publicKey));
  const signedPreKey = { keyId: 1, publicKeyB64: toB64(publicKey), signatureB64 };
  return { ok: true, bundle: { signedPreKey } };
}

/** A home relay, logged in to, that hands out prekeys and answers envelopes as the test says. */
export function logInToFakeRelay(
  answer: (envelope: WireEnvelope) => unknown = () => ({ ok: true }),
) {
  const socket = new FakeSocket("", {});
  // Every event but the fetch goes to `answer`, envelope or not. When that gives undefined, the
  // sender gets a timeout error once its limit is over.
  socket.acknowledge = (event, payload) =>
    event === "prekeys:fetch"
      ? preKeysOf(payload.orvelId)
      : answer(payload as unknown as WireEnvelope);
  setRelaySocket(socket.asSocket());
  setLoggedIn(true);
  return {
    socket,
    // Looks at `sent` anew at each call, so it also shows what went out after the login.
    envelopes: () =>
      socket.sent
        .filter(({ event }) => event.startsWith("envelope"))
        .map(({ event, payload }) => ({ event, ...(payload as unknown as WireEnvelope) })),
  };
}

/**
 * Takes back the login alone; the socket stays set and isn't disconnected here.
 */
export function goOffline(): void {
  setLoggedIn(false);
}
