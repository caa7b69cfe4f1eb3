/*
 * Plays two people against a fake relay and checks what the receiving side does with late, forged,
 * oversized or endlessly repeated messages. `send` and `sendPayload` put envelopes into the other
 * person's `waiting` list and `receive` handles them, so a test delays, loses or alters mail by
 * editing that list in between. `db` and the stores work on the profile in use, so `use` has to
 * come before direct calls to them when the other person was active last.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { boxInner, stripAndPad } from "@/crypto/envelope";
import { MAX_SKIPPED_KEYS } from "@/crypto/ratchet";
import { sealEnvelope } from "@/crypto/sealedSender";
import * as db from "@/db/local";
import { forgetProfile } from "@/db/perProfile";
import { showIncomingNotifications } from "@/runtime/services";
import { useContacts } from "@/store/contacts";
import { useIdentity } from "@/store/identity";
import { CAP_INNER_IDS } from "@/utils/caps";
import { DAY_MS } from "@/utils/durations";
import { toB64 } from "@/utils/encoding";
import { GUARD } from "@/utils/textGuard";
import {
  introduce,
  newPerson,
  type Person,
  receive,
  send,
  sendPayload,
  startFakeRelay,
  texts,
  use,
} from "../../../test/people";
import { flushOutbox } from "../outbox";
import { answerTo } from "../outbox/jobs";
import { repeatMissing } from "../outbox/repeatMessages";
import { PROFILE_FOR_LATER } from "../profile/ownProfile";

let own: Person;
let peer: Person;

beforeEach(async () => {
  startFakeRelay();
  const [one, other] = [await newPerson(), await newPerson()];
  // `own` gets the greater id in every run, so whatever compares the two ids comes out the same
  // each time.
  [own, peer] = one.identity.orvelId > other.identity.orvelId ? [one, other] : [other, one];
  await introduce(own, peer);
  await introduce(peer, own);
  // `setImmediate` stays real, and the faked clock moves along with real time, so that short waits
  // in the tested code still end by themselves.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date"], shouldAdvanceTime: true });
});
afterEach(() => void vi.useRealTimers());

it("a request for another session that comes late doesn't end the one of a new phone", async () => {
  // The relay keeps the request back.
  await send(own, peer, "a1");
  await receive(peer);
  await send(peer, own, "b1");
  await receive(own);
  await use(peer);
  await db.deleteAllSessions(own.identity.orvelId);
  await sendPayload(
    peer,
    own,
    { type: "profile_update", senderName: "", sessionReset: true },
    "ask",
  );
  // Taking the request out also empties the list; otherwise the next `receive(own)` would deliver
  // it too early.
  const kept = own.waiting.splice(0);
  // The phone is lost: a new one begins without any session.
  await use(peer);
  // Only the sessions go: contacts and texts stay, which is why "a1" is still expected at the end.
  await db.withDb((c) => c.execute("DELETE FROM ratchet_sessions; DELETE FROM former_sessions"));
  await send(peer, own, "new phone");
  await receive(own);
  await send(own, peer, "a2");
  expect(await receive(peer)).toEqual(["persisted"]);
  await send(peer, own, "b2");
  await receive(own);
  // The old request arrives after "b2" was read in the new session. If it ended that session, "a3"
  // couldn't be read on the new phone.
  await receive(own, kept);
  await send(own, peer, "a3");
  await receive(peer);
  expect(await texts(peer, own)).toEqual(["a1", "a2", "a3"]);
});

it("nobody writes into the record of calls, or invites to a group, by a text", async () => {
  const typed = ["[call:answered:audio:3725s]", "[group_invite:group_1]"];
  const notified: string[] = [];
  showIncomingNotifications.register(async (_id, _name, shown) => {
    notified.push(...shown.map(({ text }) => text));
  });
  for (const [i, text] of typed.entries()) await send(peer, own, text, `typed${i}`);
  await receive(own);
  // Both texts are kept as words with `GUARD` in front, so they no longer begin like the app's own
  // entries. The notification has to show the same.
  const asWords = typed.map((text) => GUARD + text);
  expect(await texts(own, peer)).toEqual(asWords);
  expect(notified).toEqual(asWords);
});

it("how often something was repeated today outlasts the end of the app", async () => {
  await use(own);
  for (let i = 0; i < 10; i++) expect(await db.mayRepeat("peer", "text")).toBe(true);
  expect(await db.mayRepeat("peer", "text")).toBe(false);
  // What is held in memory is gone now, so the refusal below can only come from the database.
  forgetProfile(own.slot); // as a new process
  expect(await db.mayRepeat("peer", "text")).toBe(false);
  await vi.advanceTimersByTimeAsync(DAY_MS);
  expect(await db.mayRepeat("peer", "text")).toBe(true);
});

it("nobody fills the phone with names that show nowhere", async () => {
  await send(own, peer, "a1");
  await receive(peer);
  await send(peer, own, "b1");
  await receive(own);
  const long = "x".repeat(100_000);
  await use(peer);
  await useContacts.getState().updateContactCaps(own.identity.orvelId, [CAP_INNER_IDS]);
  await sendPayload(peer, own, { type: "typing", text: "{}" }, long);
  const { orvelId, signingSecretKey } = peer.identity;
  // The first nonce consists of base64 letters, the second of a character that base64 doesn't
  // have, so both a decodable and an undecodable one are tried.
  for (const nonceB64 of [long, "?".repeat(100_000)]) {
    const ratchet = { ratchetKeyB64: "", n: 0, pn: 0, ciphertextB64: "", nonceB64 };
    const payload = toB64(stripAndPad({ v: 2, from: orvelId, ratchet }));
    const to = own.identity.publicKey;
    // Sealed with the peer's real signing key, so that the envelope isn't turned away before its
    // nonce matters.
    const wire = sealEnvelope(to, orvelId, signingSecretKey, payload, Date.now());
    own.waiting.push({ ...wire, id: "", to: own.identity.orvelId });
  }
  // The relay's ids are made short (`relay0` to `relay2`): a long name in the table could then
  // only come from inside an envelope.
  own.waiting = own.waiting.map((one, i) => ({ ...one, id: `relay${i}` }));
  expect(await receive(own)).toEqual(["persisted", "persisted", "persisted"]);
  const names = "SELECT max(length(envelope_id)) AS longest FROM handled_envelopes";
  expect(await db.withDb((c) => c.first(names))).toEqual({ longest: 32 });
});

it("nobody fills the memory with texts that seem to wait for earlier ones", async () => {
  await send(own, peer, "a1");
  await receive(peer);
  // One more than the keys a session keeps for passed-over messages, so the gap before the long
  // texts can't be covered completely.
  const passedOver = MAX_SKIPPED_KEYS + 1;
  for (let i = 0; i < passedOver; i++) await send(peer, own, "never arrives", `${i}`);
  own.waiting = [];
  const long = "x".repeat(2_500_000);
  for (let i = 0; i < 11; i++) await send(peer, own, long, `long${i}`);
  // Without `shouldAdvanceTime` no timeout fires, so the texts have to appear without one.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] }); // nothing ends the wait
  await receive(own);
  for (let i = 0; i < 5_000 && (await texts(own, peer)).length < 11; i++) {
    // Gives the event loop a real turn for work still under way; the loop stops as soon as all 11
    // texts are there.
    await new Promise((resolve) => setImmediate(resolve));
  }
  expect(await texts(own, peer)).toHaveLength(11);
});

it("who asks for our profile again and again gets the same photo ten times a day", async () => {
  const contact = (await useContacts.getState().get(own.identity.orvelId)) ?? expect.fail();
  const photosIn = async (requests: number) => {
    let photos = 0;
    for (let i = 0; i < requests; i++) {
      await db.enqueueOutboxJob(answerTo(contact, PROFILE_FOR_LATER));
      await flushOutbox(peer.identity);
      // A photo of 40,000 letters takes over 53,000 characters once encrypted and written as
      // base64, so the limit of 50,000 tells answers with a photo from those without.
      photos += own.waiting.filter(({ ciphertext }) => ciphertext.length > 50_000).length;
      own.waiting = [];
    }
    return photos;
  };
  const show = (letter: string) =>
    useIdentity.setState({ avatarImage: `data:image/jpeg;base64,${letter.repeat(40_000)}` });
  show("A");
  expect(await photosIn(12)).toBe(10);
  show("B");
  // The limit counts per photo: "A" is used up after 10 of 12 requests, yet "B" goes out at once
  // on the same day.
  expect(await photosIn(1)).toBe(1);
  useIdentity.setState({ avatarImage: null });
});

it("a request that names hundreds of thousands of chats doesn't come again at every start", async () => {
  const contact = (await useContacts.getState().get(own.identity.orvelId)) ?? expect.fail();
  const missedIn = Object.fromEntries(Array.from({ length: 200_000 }, (_, i) => [`chat${i}`, 1]));
  await expect(repeatMissing(contact, peer.identity, missedIn)).resolves.toBeUndefined();
});

it.each([
  ["has no key", "", undefined],
  ["has a key that gives everybody the same secret", toB64(new Uint8Array(32)), undefined],
  ["has post-quantum material of no use", toB64(new Uint8Array(32).fill(9)), "AAAA"],
])("an opening that %s doesn't come again at every start", async (_, aliceEKB64, pqCtB64) => {
  const { orvelId: from, secretKey } = peer.identity;
  const key = toB64(new Uint8Array(32).fill(9));
  const nonceB64 = toB64(crypto.getRandomValues(new Uint8Array(24)));
  const ratchet = { ratchetKeyB64: key, n: 0, pn: 0, ciphertextB64: key, nonceB64 };
  const x3dh = { aliceEKB64, pqCtB64, spkId: 1, opkId: null };
  // Boxed with the peer's real key, so the box itself opens and the unusable opening inside is
  // what gets judged.
  const box = boxInner({ v: 2, from, ratchet, x3dh }, own.identity.publicKey, secretKey);
  const wire = { ciphertext: box.ciphertextB64, nonce: box.nonceB64 };
  const envelope = { ...wire, id: "opening", to: own.identity.orvelId, from };
  // "retry" would leave the envelope to be delivered again; "dropped" settles it the first time.
  expect(await receive(own, [envelope])).toEqual(["dropped"]);
});
