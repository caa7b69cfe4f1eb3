/*
 * Plays whole deliveries between people with real encryption and a real database, and checks both
 * the outcome told to the relay and what is left in storage. A helper seals or sends as one
 * person, then the envelope is received as another. The outcome matters as much as the content:
 * "persisted" and "dropped" let the relay forget an envelope, while "retry" or a thrown error
 * leaves it there.
 */
import { beforeEach, describe, expect, it } from "vitest";
import { OFFICIAL_ONION } from "@/config";
import { encryptMessageV2, type FirstContactBlock } from "@/crypto/envelope";
import { VaultKeyUnavailableError, vault } from "@/crypto/vault";
import * as db from "@/db/local";
import { getContactMailboxRoot } from "@/net/mailboxId";
import { useContacts } from "@/store/contacts";
import { usePreferences } from "@/store/preferences";
import type { ReceiveOutcome, WireEnvelope } from "@/types/wire";
import { toB64 } from "@/utils/encoding";
import {
  introduce,
  newPerson,
  type Person,
  receive,
  relay,
  send,
  sendPayload,
  startFakeRelay,
  take,
  texts,
  use,
} from "../../../test/people";
import { getOrCreateSession } from "../sessions";

let own: Person;
let peer: Person;

// The introduction goes one way: the peer knows us, but we don't know the peer. Tests that need a
// known or blocked sender add the other direction themselves.
beforeEach(async () => {
  startFakeRelay();
  own = await newPerson();
  peer = await newPerson();
  await introduce(peer, own);
});

describe("a sealed envelope of someone unknown", () => {
  const ROOT = toB64(new Uint8Array(32).fill(7));

  // Seals a text from the current peer. An empty object gives an honest first contact block,
  // single fields replace parts of it, and null leaves the block out. The name is what the sender
  // claims to be, so it can differ from whose keys sign. Each result has the id "first".
  async function seal(
    changes: Partial<FirstContactBlock> | null,
    name = peer.identity.orvelId,
    text = "hello",
  ): Promise<WireEnvelope> {
    // The session must be made in the sender's own profile, not in that of the recipient.
    await use(peer);
    const { orvelId, publicKey, publicKeyB64 } = own.identity;
    const { identity } = peer;
    const session = await getOrCreateSession(orvelId, publicKeyB64, identity);
    const block = { ik: identity.publicKeyB64, relay: null, root: ROOT, ...changes };
    const { wire } = encryptMessageV2(
      JSON.stringify({ type: "direct_msg", text }),
      name,
      publicKey,
      identity.signingSecretKey,
      session,
      Date.now() - 20 * 86_400_000,
      changes ? { block, senderSigningPublicKey: identity.signingPublicKey } : undefined,
    );
    return { id: "first", to: orvelId, ...wire, createdAt: relay.time };
  }

  it("makes it a pending contact, after however many days", async () => {
    const envelope = await seal({ relay: OFFICIAL_ONION });
    expect(await receive(own, [envelope])).toEqual(["persisted"]);
    const contact = await db.getContact(peer.identity.orvelId);
    // The block names the official relay, which is expected to be stored as null rather than by
    // its address.
    expect(contact).toMatchObject({ pending: true, relayOnion: null });
    expect(contact?.signingPublicKeyB64).toBe(peer.identity.signingPublicKeyB64);
    expect(toB64((await getContactMailboxRoot(peer.identity.orvelId)) as Uint8Array)).toBe(ROOT);
    expect(await texts(own, peer)).toEqual(["hello"]);
  });

  it("can't take another's name", async () => {
    const victim = peer;
    // From here the helper seals with the newcomer's keys, while the name and the identity key in
    // the block are those of the victim.
    peer = await newPerson();
    await introduce(peer, own);
    const { orvelId, publicKeyB64 } = victim.identity;
    const forged = await seal({ ik: publicKeyB64 }, orvelId);
    expect(await receive(own, [forged])).toEqual(["retry"]);
    expect(await db.getContact(orvelId)).toBeNull();
    expect(await getContactMailboxRoot(orvelId)).toBeNull();

    // The real owner of the name must still get in afterwards, even with the same envelope id: the
    // forged one may leave nothing behind that blocks it.
    peer = victim;
    expect(await receive(own, [await seal({})])).toEqual(["persisted"]);
  });

  it("is dropped when it comes from a blocked contact", async () => {
    await introduce(own, peer, true);
    // Blocking must hold with and without a first contact block, so that introducing oneself again
    // is no way around it.
    expect(await receive(own, [await seal({}), await seal(null)])).toEqual(["dropped", "dropped"]);
    expect(await texts(own, peer)).toEqual([]);
  });

  it("can't fill the chat list with an endless text", async () => {
    const endless = await seal({}, peer.identity.orvelId, "x".repeat(1_000_000));
    expect(await receive(own, [endless])).toEqual(["persisted"]);
    // A stranger's text is cut to 10,000 characters and an ellipsis. Known contacts have a far
    // higher limit, which is checked further down.
    expect((await texts(own, peer))[0]).toMatch(/^x{10000}…$/);
  });

  it("can't come back under another spelling of its name", async () => {
    const id = peer.identity.orvelId;
    // Another spelling would be another key in the contact table, and so a second contact for the
    // same person. Both are refused before anything is stored.
    expect(await receive(own, [await seal({}, id.toLowerCase())])).toEqual(["dropped"]);
    expect(await receive(own, [await seal({}, ` ${id}`)])).toEqual(["dropped"]);
    expect(await db.loadContacts()).toEqual([]);
  });

  // The changes are functions because the table is built before beforeEach has given own a value.
  it.each<[string, () => Partial<FirstContactBlock> | null, ReceiveOutcome]>([
    ["with another's identity key", () => ({ ik: own.identity.publicKeyB64 }), "dropped"],
    ["with a relay that is none", () => ({ relay: "example.com" }), "dropped"],
    ["without saying who it is", () => null, "retry"],
  ])("%s is refused", async (_, changes, outcome) => {
    expect(await receive(own, [await seal(changes())])).toEqual([outcome]);
    expect(await db.getContact(peer.identity.orvelId)).toBeNull();
  });
});

it("drops what a blocked contact sends, and reads nothing behind the duress PIN", async () => {
  await introduce(own, peer, true);
  await send(peer, own, "hello");
  // Taken out before it is received, because the same envelope is delivered twice more below.
  const [envelope] = own.waiting as [WireEnvelope];
  expect(await receive(own)).toEqual(["dropped"]);
  // The sender's name comes from the relay here, and in lower case it must not slip past the
  // block.
  expect(await take(own, { ...envelope, from: envelope.from?.toLowerCase() })).toBe("dropped");
  usePreferences.setState({ duressActive: true });
  // Not "dropped": that would make the relay forget the envelope, and it would be missing when the
  // real profile is opened.
  expect(await take(own, envelope)).toBe("retry");
  // The preferences are a store shared by all tests, so the flag has to be put back.
  usePreferences.setState({ duressActive: false });
});

it("is rid of what can never be opened", async () => {
  const other = await newPerson();
  await introduce(peer, other);
  // Sealed for somebody else but addressed to us, so our key can't open it, however often it
  // comes.
  const { wire } = encryptMessageV2(
    "{}",
    peer.identity.orvelId,
    other.identity.publicKey,
    peer.identity.signingSecretKey,
    await getOrCreateSession(other.identity.orvelId, other.identity.publicKeyB64, peer.identity),
    Date.now(),
  );
  const to = (name: string): WireEnvelope => ({ id: name, to: name, ...wire });
  expect(await receive(own, [to(own.identity.orvelId)])).toEqual(["dropped"]);
  const malformed = { ...to(own.identity.orvelId), epk: "AAAA" };
  expect(await take(own, malformed)).toBe("dropped");
  // The same envelope that was dropped above must throw now. With the vault locked nobody can tell
  // whether it could be opened, and dropping it might lose a good message.
  vault.lock(own.slot);
  await expect(take(own, to(own.identity.orvelId))).rejects.toThrow(VaultKeyUnavailableError);
});

it("finds the sender of a box that the relay names wrongly", async () => {
  const other = await newPerson();
  await introduce(own, other);
  await introduce(own, peer);
  await send(peer, own, "hello");
  await use(own);
  // Both candidates have to be in the contact store, so that the sender can be found among them.
  await useContacts.getState().hydrate();
  const [envelope] = own.waiting as [WireEnvelope];
  // The relay's word is only a hint: the text must land in the chat of the peer who sealed it, not
  // with the contact named here.
  expect(await take(own, { ...envelope, from: other.identity.orvelId })).toBe("persisted");
  expect(await texts(own, peer)).toEqual(["hello"]);
});

it("takes no signing key for proven because the relay says that a box is signed", async () => {
  await introduce(own, peer);
  await send(peer, own, "hello");
  // Emptying the waiting list makes sure that just the altered copy is delivered.
  const [box] = own.waiting.splice(0) as [WireEnvelope];
  expect(await receive(own, [{ ...box, epk: "" }])).toEqual(["persisted"]);
  expect(await texts(own, peer)).toEqual(["hello"]);
  expect((await db.getContact(peer.identity.orvelId))?.provenSigningKeyB64).toBeUndefined();
});

describe("a payload", () => {
  const tell = async (payload: object, id = "one") => {
    await sendPayload(peer, own, payload, id);
    return receive(own);
  };
  // Runs after the outer beforeEach, so from here on both sides know each other.
  beforeEach(() => introduce(own, peer));

  it("of a known type never becomes a message by mistake; one of an unknown type is one", async () => {
    // A text that is a number makes this malformed. It has no effect, but is noted as handled, so
    // that it doesn't come again for good.
    expect(await tell({ type: "direct_msg", text: 5 }, "1")).toEqual(["persisted"]);
    expect(await tell({ type: "read_receipt", text: "no list" }, "2")).toEqual(["persisted"]);
    expect(await texts(own, peer)).toEqual([]);
    // A type that this app doesn't know is shown as its raw JSON instead of being lost silently.
    await tell({ type: "dance" }, "3");
    expect(await texts(own, peer)).toEqual(['{"type":"dance"}']);
  });

  it("that can't be applied comes again", async () => {
    const spoil = (sql: string) => db.withDb((connection) => connection.execute(sql));
    await sendPayload(peer, own, { type: "profile_update", senderName: "Ben" }, "profile");
    await use(own);
    // A temporary trigger belongs to the open connection, which is why our profile is put in use
    // first. It makes each insert into contacts fail as a full disk would.
    await spoil(`CREATE TEMP TRIGGER full BEFORE INSERT ON contacts
                 BEGIN SELECT RAISE(ABORT, 'disk full'); END`);
    await expect(take(own, own.waiting[0] as WireEnvelope)).rejects.toThrow("disk full");
    await spoil("DROP TRIGGER full");
    // This works only because the receipt is saved after the effect. Saved earlier, it would make
    // the second delivery count as handled, and the name would be lost.
    expect(await receive(own)).toEqual(["persisted"]);
    expect((await db.getContact(peer.identity.orvelId))?.name).toBe("Ben");
    expect(await texts(own, peer)).toEqual([]);
  });

  it("can't fill the lists with an endless name, photo or status, or turn their texts around", async () => {
    const endless = "x".repeat(500_000);
    const look = {
      senderName: `Be\u202en\n${endless}`,
      senderColor: endless,
      senderStatus: endless,
    };
    const senderImage = `data:image/png;base64,${endless}`;
    await tell({ type: "profile_update", ...look, senderImage });
    const contact = await db.getContact(peer.identity.orvelId);
    // The character that reverses the direction of text and the line break each become a space,
    // and the rest is cut.
    expect(contact?.name).toMatch(/^Be n x{1,200}$/);
    expect(contact?.status?.length).toBeLessThanOrEqual(200);
    // Colour and photo are refused as a whole, since a shortened one would be of no use.
    expect(contact).toMatchObject({ color: undefined, avatarImage: null });
  });

  it("can't touch other chats by the ids that it names", async () => {
    const other = await newPerson();
    await introduce(own, other);
    const message = { id: "mine", direction: "out", body: "", createdAt: 1 } as const;
    // Our own message in another chat. The peer names its id in a receipt and in a deletion, and
    // neither may change it.
    await db.saveMessage({ ...message, chatId: other.identity.orvelId, deliveryStatus: "sent" });
    await tell({ type: "read_receipt", text: '["mine"]' }, "receipt");
    await tell({ type: "msg_delete", text: "mine" }, "deletion");
    expect(await db.getMessage("mine")).toMatchObject({ deliveryStatus: "sent", deleted: false });

    // Here the envelope itself has the taken id, and the next one has an id that looks like a
    // path. Both texts must still appear, without replacing the message above.
    await tell({ type: "direct_msg", text: "a taken id" }, "mine");
    await tell({ type: "direct_msg", text: "no id" }, "../../mine");
    expect((await texts(own, peer)).sort()).toEqual(["a taken id", "no id"]);
  });

  it("can't hold up a chat with a text that the app lets nobody send", async () => {
    await tell({ type: "direct_msg", text: "x".repeat(200_000) }, "1");
    await tell({ type: "direct_msg", text: "x".repeat(1_000_000) }, "2");
    // Exactly 200,000 characters pass unchanged. The longer text is cut to that length and gets an
    // ellipsis, which makes 200,001.
    expect((await texts(own, peer)).map(({ length }) => length)).toEqual([200_000, 200_001]);
  });

  it("that comes late changes nothing that a later one has told", async () => {
    const onion = (letter: string) => `${letter.repeat(56)}.onion`;
    const update = (senderName: string, mailboxRelay: string) =>
      sendPayload(peer, own, { type: "profile_update", senderName, mailboxRelay }, senderName);
    await sendPayload(peer, own, { type: "direct_msg", text: "hello", senderName: "Al" }, "hello");
    await update("Bo", onion("b"));
    await update("Cy", onion("c"));
    // Reversed, the newest update comes first. "Bo" is then outdated and changes neither name nor
    // relay, and the oldest message brings its text but not the name "Al".
    await receive(own, own.waiting.splice(0).reverse());
    expect(await db.getContact(peer.identity.orvelId)).toMatchObject({
      name: "Cy",
      relayOnion: onion("c"),
    });
    expect(await texts(own, peer)).toEqual(["hello"]);
  });

  it("that deletes a message does so before the message has come", async () => {
    await send(peer, own, "regretted");
    // The deletion names the message by its text, because send was given no id of its own.
    await sendPayload(peer, own, { type: "msg_delete", text: "regretted" }, "deletion");
    expect(await receive(own, own.waiting.splice(0).reverse())).toEqual(["persisted", "persisted"]);
    expect(await texts(own, peer)).toEqual([]);
  });

  it("that deletes nothing that a message can be called leaves no trace", async () => {
    const receipts = () =>
      db.withDb((connection) => connection.all("SELECT * FROM handled_envelopes"));
    await tell({ type: "msg_delete", text: "x".repeat(64) }, "1");
    const before = await receipts();
    // One character too many for an id, and the next has a space in it. If such names were noted
    // like those of messages still on their way, a peer could add rows of its choice, and there
    // would be more than four new ones.
    await tell({ type: "msg_delete", text: "x".repeat(65) }, "2");
    await tell({ type: "msg_delete", text: "no id" }, "3");
    expect(await receipts()).toHaveLength(before.length + 4); // their own, by two names each
  });
});
