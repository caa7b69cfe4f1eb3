import { createIdentity, type Identity } from "@/crypto/identity";
import { ensureDevicePreKeys, type PreKeySet } from "@/crypto/prekeys";
import { vault } from "@/crypto/vault";
import { loadMessagesByChat } from "@/db/local";
import { moveToProfile } from "@/db/profileWork";
import { handleIncoming, handleIncomingV2 } from "@/socket/receiving/intake";
import { setLoggedIn, setRelaySocket } from "@/socket/relaySocket";
import { encryptAndDeliver } from "@/socket/sending/transmit";
import "@/start/hookOwners";
import { resetContacts, useContacts } from "@/store/contacts";
import { resetMessages } from "@/store/messages";
import type { ReceiveOutcome, WireEnvelope } from "@/types/wire";
import { FakeSocket } from "./fakeSocket";

/**
 * Several people in one process, for tests that deliver each envelope themselves. Each has a
 * profile of its own; the one that does something has it in use.
 */
export interface Person {
  slot: string;
  identity: Identity;
  preKeys: PreKeySet;
  /** What the relay holds for it. */
  waiting: WireEnvelope[];
}

const people = new Map<string, Person>();

export const relay = {
  socket: new FakeSocket("", {}),
  /** Grows with every envelope. */
  time: Date.now(),
  /** Refuses envelopes. */
  isLossy: false,
};

relay.socket.acknowledge = (event, payload) => {
  if (event === "prekeys:fetch") return { ok: true, bundle: bundleOf(String(payload.orvelId)) };
  if (relay.isLossy) return { ok: false, error: "lost" };
  const envelope = payload as unknown as WireEnvelope;
  relay.time += 1;
  const from = event === "envelope" ? { from: inUse } : {};
  people.get(envelope.to)?.waiting.push({ ...envelope, ...from, createdAt: relay.time });
  return { ok: true };
};

/** The Orvel ID of the one whose profile that is. */
let inUse = "";

function bundleOf(orvelId: string) {
  const person = people.get(orvelId);
  if (!person) return null;
  const { signedPreKey, pqSignedPreKey, oneTimePreKeys } = person.preKeys;
  return { signedPreKey, pqSignedPreKey, oneTimePreKey: oneTimePreKeys.shift() };
}

/** Nothing is sent but what a test sends. */
export function startFakeRelay(): void {
  relay.isLossy = false;
  setRelaySocket(relay.socket.asSocket());
  setLoggedIn(true);
}

export async function use({ slot, identity }: Person): Promise<void> {
  await moveToProfile(slot);
  resetContacts();
  resetMessages();
  inUse = identity.orvelId;
}

export async function newPerson(): Promise<Person> {
  const slot = `person${people.size}`;
  await vault.unlock(slot);
  const identity = createIdentity(slot);
  await moveToProfile(slot);
  const preKeys = await ensureDevicePreKeys(identity);
  const person = { slot, identity, preKeys, waiting: [] };
  people.set(identity.orvelId, person);
  return person;
}

export async function introduce(person: Person, other: Person, isBlocked = false): Promise<void> {
  await use(person);
  const { orvelId, publicKeyB64, signingPublicKeyB64 } = other.identity;
  await useContacts.getState().addContact({
    orvelId,
    publicKeyB64,
    signingPublicKeyB64,
    name: orvelId,
    verified: false,
    addedAt: 1,
    blocked: isBlocked,
  });
}

export async function sendPayload(
  from: Person,
  to: Person,
  payload: object,
  id: string,
): Promise<void> {
  await use(from);
  const { orvelId, publicKeyB64 } = to.identity;
  const message = { id, payload: JSON.stringify(payload) };
  const recipient = { recipientOrvelId: orvelId, recipientPublicKeyB64: publicKeyB64 };
  await encryptAndDeliver({ ...message, ...recipient, mayGoByName: true }, from.identity);
}

export const send = (from: Person, to: Person, text: string, id = text): Promise<void> =>
  sendPayload(from, to, { type: "direct_msg", text }, id);

/** The person's profile has to be in use. */
export const take = (person: Person, envelope: WireEnvelope): Promise<ReceiveOutcome> =>
  (envelope.epk ? handleIncomingV2 : handleIncoming)(envelope, person.identity);

/** All that waits, when no envelopes are given. */
export async function receive(
  person: Person,
  envelopes = person.waiting.splice(0),
): Promise<ReceiveOutcome[]> {
  await use(person);
  const outcomes: ReceiveOutcome[] = [];
  for (const envelope of envelopes) outcomes.push(await take(person, envelope));
  return outcomes;
}

/** As after a day without the app. */
export async function receiveAtOnce(
  person: Person,
  envelopes = person.waiting.splice(0),
): Promise<ReceiveOutcome[]> {
  await use(person);
  return Promise.all(envelopes.map((envelope) => take(person, envelope)));
}

export async function texts(person: Person, peer: Person): Promise<string[]> {
  await use(person);
  return (await loadMessagesByChat(peer.identity.orvelId)).map(({ body }) => body);
}
