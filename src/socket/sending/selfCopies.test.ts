/*
 * Plays several devices of one user in a single process and checks what the copies of sent
 * messages show on the others. `copy` stores a bubble and sends its copy, `takeCopies` empties the
 * fake socket, and `deliver` hands the copies to a device. Only one profile is in use at a time,
 * so `copy`, `deliver` and `seenOn` switch to their device first. The order of the calls decides
 * what a device has seen, and copies that are taken but not delivered are lost to it.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { copyIdentity, createIdentity, type Identity } from "@/crypto/identity";
import { exportSpkForLinkedDevice, preKeyRelay, uploadPreKeys } from "@/crypto/prekeys";
import { vault } from "@/crypto/vault";
import { loadMessagesByChat, loadSpkSecret, saveSpkSecret } from "@/db/local";
import { moveToProfile } from "@/db/profileWork";
import { resetMessages, useMessages } from "@/store/messages";
import type { WireEnvelope } from "@/types/wire";
import { FakeSocket } from "../../../test/fakeSocket";
import { requestRelay, setRelaySocket } from "../relaySocket";
import { handleSelfCopy, renewSelfSession, sendSelfCopy } from "./selfCopies";

vi.mock("@/crypto/media", () => ({ persistEncryptedBlob: async () => "ok" }));

/** Two devices of one user, in one process: each has a slot of its own. */
let phone: Identity;
let desktop: Identity;
/** At the relay. */
let published: Record<string, unknown>;
let socket: FakeSocket;

const CHAT = "AAA-BBBB-CCCC";
const BLOB = "blob:id:key:nonce";
/**
 * Gives each test slots of its own, such as phone1 and desktop1, then phone2 and desktop2, so that
 * no test finds the keys or messages of an earlier one.
 */
let runs = 0;

async function use(device: Identity): Promise<void> {
  await moveToProfile(device.secretKey.slot);
  // The store still holds the messages of the device used before.
  resetMessages();
}

beforeEach(async () => {
  socket = new FakeSocket("", {});
  // Plays the relay: it keeps the latest upload, and answers every event with that bundle and its
  // first one-time prekey, which isn't used up.
  socket.acknowledge = (event, payload) => {
    if (event === "prekeys:upload") published = payload;
    const [oneTimePreKey] = (published.oneTimePreKeys ?? []) as unknown[];
    return { ok: true, bundle: { ...published, oneTimePreKey } };
  };
  setRelaySocket(socket.asSocket());
  preKeyRelay.register(() => ({
    request: requestRelay,
    emit: (event, body) => void socket.emit(event, body as Record<string, unknown>),
  }));
  const slots = [`phone${++runs}`, `desktop${runs}`] as const;
  await Promise.all(slots.map((slot) => vault.unlock(slot)));
  phone = createIdentity(slots[0]);
  desktop = copyIdentity(phone, slots[1]);
  await use(phone);
  await uploadPreKeys(phone, "phone");
  // Passes on what the upload has left in the socket. Each test thus begins with the desktop in
  // use and no copies waiting.
  await deliver(desktop);
});

/** What the relay has for the other device, unless that is off. */
const takeCopies = () =>
  socket.sent
    .splice(0)
    .map(({ payload }) => payload as unknown as WireEnvelope)
    .filter(({ selfCopy }) => selfCopy);

/**
 * The default takes all that waits in the socket, so a second call without copies delivers
 * nothing.
 */
async function deliver(to: Identity, copies = takeCopies()): Promise<void> {
  await use(to);
  for (const copy of copies) await handleSelfCopy(copy, to);
}

/**
 * The id is made from the text, so texts must differ within a test. `fields` come last in the
 * payload and can replace its type.
 */
async function copy(from: Identity, text: string, fields = {}, options = {}): Promise<void> {
  await use(from);
  const id = `${text}!`;
  const bubble = { id, chatId: CHAT, direction: "out", body: text, createdAt: 1 } as const;
  await useMessages.getState().append(bubble);
  const inner = JSON.stringify({ type: "direct_msg", text, ...fields });
  await sendSelfCopy(socket.asSocket(), from, CHAT, id, inner, options);
}

async function seenOn(device: Identity) {
  await use(device);
  return loadMessagesByChat(CHAT);
}
/**
 * Sorted, as all bubbles have the same `createdAt`. Capitals come before small letters: "D" before
 * "answer".
 */
const textsOn = async (device: Identity) => (await seenOn(device)).map(({ body }) => body).sort();

test("what one device sends shows on the other, and the other way round", async () => {
  await copy(phone, "while the desktop was off");
  // Thrown away: the desktop never gets this one, and must still read those after it.
  takeCopies();
  await copy(phone, "text", { replyToId: "1" });
  await copy(phone, `[image:${BLOB}]caption`);
  await copy(phone, "typing", { type: "typing" });
  const copies = takeCopies();
  await deliver(desktop, copies);
  // Delivered twice on purpose. The repeat must add nothing: the text and the picture make two,
  // and "typing" isn't copied.
  await deliver(desktop, copies);
  const seen = await seenOn(desktop);
  expect(seen).toHaveLength(2);
  expect(seen.find(({ id }) => id === "text!")).toMatchObject({
    direction: "out",
    body: "text",
    type: "direct_msg",
    replyToId: "1",
  });
  expect(seen.find(({ type }) => type === "image")).toMatchObject({
    body: "caption",
    mediaUri: BLOB,
  });

  await copy(desktop, "answer");
  await deliver(phone);
  expect(await textsOn(phone)).toContain("answer");
});

test("a device that was off for long reads what comes after it", async () => {
  await copy(phone, "first");
  await deliver(desktop);
  // Sixty copies in a row are lost, and the next one must still be readable.
  for (let i = 0; i < 60; i++) await copy(phone, `missed ${i}`);
  takeCopies();
  await copy(phone, "last");
  await deliver(desktop);
  expect(await textsOn(desktop)).toEqual(["first", "last"]);
});

test("two devices that begin at the same moment understand each other", async () => {
  await copy(phone, "phone 1");
  const fromPhone = takeCopies();
  // The desktop writes before it has received "phone 1", so neither device knows of the other's
  // beginning.
  await copy(desktop, "desktop 1");
  const fromDesktop = takeCopies();
  await deliver(desktop, fromPhone);
  await deliver(phone, [...fromDesktop, ...fromPhone]); // its own one, too
  // Further turns in both directions show that the two still read each other after the crossed
  // start.
  for (const n of [2, 3]) {
    await copy(phone, `phone ${n}`);
    await deliver(desktop);
    await copy(desktop, `desktop ${n}`);
    await deliver(phone);
  }
  const all = [1, 2, 3].flatMap((n) => [`desktop ${n}`, `phone ${n}`]).sort();
  expect(await textsOn(desktop)).toEqual(all);
  expect(await textsOn(phone)).toEqual(all);
});

test("a chat that was deleted stays so, whatever the relay repeats", async () => {
  await copy(phone, "first");
  await copy(phone, "second");
  const fromPhone = takeCopies();
  await deliver(desktop, fromPhone);
  await copy(desktop, "answer");
  const fromDesktop = takeCopies();
  await deliver(phone, fromDesktop);
  for (const device of [desktop, phone]) {
    await use(device);
    await useMessages.getState().clearChat(CHAT);
    // The same envelopes as before, including those the device wrote itself. None may bring the
    // chat back.
    await deliver(device, [...fromPhone, ...fromDesktop]);
    expect(await textsOn(device)).toEqual([]);
  }
  await use(phone);
  // Even a renewed session mustn't make the old copies count as new.
  await renewSelfSession(phone, socket.asSocket());
  await deliver(phone, fromPhone);
  expect(await textsOn(phone)).toEqual([]);
  // The deletion holds for the old texts only; a new one still arrives.
  await copy(phone, "third");
  await deliver(desktop);
  expect(await textsOn(desktop)).toEqual(["third"]);
});

test("nor does it come back with an old prekey that the relay brings once more", async () => {
  await use(phone);
  await uploadPreKeys(phone, "phone");
  const spkId = (published.signedPreKey as { keyId: number }).keyId;
  await copy(phone, "deleted");
  // Holds the copies from the upload as well as the deleted text, so both are repeated later.
  const kept = takeCopies();
  await useMessages.getState().clearChat(CHAT);
  // Uploads new prekeys until the phone has dropped the secret of the old one.
  while (await loadSpkSecret(spkId)) await uploadPreKeys(phone, "phone");
  await deliver(phone, kept);
  // The old secret is back, which shows that the repeated copies were really handled. The empty
  // chat below is therefore not just due to a missing key.
  expect(await loadSpkSecret(spkId)).not.toBeNull();
  expect(await textsOn(phone)).toEqual([]);
});

test("whatever one desktop has answered, another reads on, and one linked later too", async () => {
  await copy(phone, "first");
  await deliver(desktop);
  await copy(desktop, "answer");
  await deliver(phone);

  const slot = `late${runs}`;
  await vault.unlock(slot);
  const late = copyIdentity(phone, slot);
  await use(phone);
  await uploadPreKeys(phone, "phone"); // its keys are new since the first copy
  await deliver(desktop);
  await use(phone);
  // The late device needs the secret of the very prekey whose id is returned here.
  const spkId = await renewSelfSession(phone, socket.asSocket());
  const spk = await loadSpkSecret(spkId);
  const secret = exportSpkForLinkedDevice(phone.secretKey.slot, spk ?? "");
  await use(late);
  // The exported secret is put into a form stored under the late device's slot. Only that form is
  // saved, so the opened key is released at once.
  const { key, stored } = vault.openStored(slot, "x25519prekey", secret);
  vault.release(key);
  await saveSpkSecret(spkId, stored);

  for (const [from, text] of [
    [phone, "A"],
    [desktop, "B"],
    [late, "C"],
    [phone, "D"],
  ] as const) {
    await copy(from, text);
    const copies = takeCopies();
    // The writer gets its own copy too, and must not show the text twice.
    for (const device of [phone, desktop, late]) await deliver(device, copies);
  }
  expect(await textsOn(phone)).toEqual(["A", "B", "C", "D", "answer", "first"]);
  expect(await textsOn(desktop)).toEqual(["A", "B", "C", "D", "answer", "first"]);
  // It was never given "first" and "answer", so only the four texts since its linking are there.
  expect(await textsOn(late)).toEqual(["A", "B", "C", "D"]);
});

test("what is to vanish at once isn't copied", async () => {
  await copy(phone, "3 seconds", {}, { ephemeralSeconds: 3 });
  await copy(phone, "[viewonce]", {}, { viewOnce: true });
  expect(takeCopies()).toEqual([]);
  // A text that lives for 5 seconds is copied, one of 3 seconds isn't.
  await copy(phone, "5 seconds", {}, { ephemeralSeconds: 5 });
  expect(takeCopies()).toHaveLength(1);
});
