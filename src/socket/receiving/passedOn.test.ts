/*
 * Plays three people on a fake relay to check what a receiver does with signed words that somebody
 * else has taken out of their envelope and sealed anew. `signedFor` makes such an envelope for
 * Carla, `receive` hands it to her app, and the tests compare the outcome and what her database
 * holds before and after. The profiles share one process, so a helper has to switch to a person
 * with `use` before it reads or writes that person's data.
 */
import { beforeEach, expect, it } from "vitest";
import { encryptMessageV2, openEnvelopeV2, stripAndPad } from "@/crypto/envelope";
import { sealEnvelope } from "@/crypto/sealedSender";
import * as db from "@/db/local";
import { getContactMailboxRoot } from "@/net/mailboxId";
import { useContacts } from "@/store/contacts";
import type { WireEnvelope } from "@/types/wire";
import { CAP_NAMES_RECIPIENT } from "@/utils/caps";
import { toB64 } from "@/utils/encoding";
import {
  introduce,
  newPerson,
  type Person,
  receive,
  send,
  startFakeRelay,
  texts,
  use,
} from "../../../test/people";
import { getOrCreateSession } from "../sessions";

let anna: Person;
let carla: Person;
let mallory: Person;

beforeEach(async () => {
  startFakeRelay();
  [anna, carla, mallory] = [await newPerson(), await newPerson(), await newPerson()];
  // One-sided: only Anna gets contacts here. Carla's list stays empty until a test introduces Anna
  // to her, and the last test relies on that.
  for (const other of [carla, mallory]) await introduce(anna, other);
});

/** What Anna has signed for `reader`, sealed for Carla. An older app of hers names nobody. */
async function signedFor(reader: Person, isNamed: boolean): Promise<WireEnvelope> {
  await use(anna);
  const { identity } = anna;
  const { orvelId, publicKey, publicKeyB64, secretKey } = reader.identity;
  const block = { ik: identity.publicKeyB64, relay: null, root: toB64(new Uint8Array(32).fill(7)) };
  const { wire } = encryptMessageV2(
    JSON.stringify({ type: "direct_msg", text: "between us" }),
    identity.orvelId,
    publicKey,
    identity.signingSecretKey,
    await getOrCreateSession(orvelId, publicKeyB64, identity),
    Date.now(),
    { block, senderSigningPublicKey: identity.signingPublicKey },
  );
  const keyOfAnna = () => identity.signingPublicKey;
  // Opened with the reader's own secret key, as on the reader's phone. When `isNamed` is true,
  // `false` is spread below and `toKey` stays as it was.
  const inner = openEnvelopeV2(wire, secretKey, keyOfAnna, Date.now());
  const payload = toB64(stripAndPad({ ...inner, ...(!isNamed && { toKey: undefined }) }));
  const { signingSecretKey, signingPublicKey } = identity;
  const sealed = [carla.identity.publicKey, identity.orvelId, signingSecretKey, payload] as const;
  const again = sealEnvelope(...sealed, Date.now(), signingPublicKey);
  // The id depends on the reader alone, so two calls for the same reader give envelopes with the
  // same id.
  return { id: `for ${orvelId}`, to: carla.identity.orvelId, ...again, createdAt: Date.now() };
}

/**
 * The prefix is that of `repeatRequestId`. A profile that `showOurselves` has queued isn't counted
 * among `requests`.
 */
const stateOfCarla = async () => {
  await use(carla);
  const { orvelId } = anna.identity;
  return {
    session: await db.loadRatchetSession(orvelId),
    root: await getContactMailboxRoot(orvelId),
    requests: (await db.loadOutboxJobs()).filter(({ jobId }) => jobId.startsWith("ask ")),
  };
};

it.each([
  ["and names him,", true, true, []],
  ["and names nobody, though her app does,", true, false, [CAP_NAMES_RECIPIENT]],
  ["with an older app,", false, false, []],
])(
  "what Anna has sealed for Mallory, %s does no harm when he passes it on: %s",
  async (_, isHarmless, isNamed, caps) => {
    await introduce(carla, anna);
    await send(anna, carla, "hello");
    await receive(carla);
    await useContacts.getState().updateContactCaps(anna.identity.orvelId, caps);
    const before = await stateOfCarla();
    // Without a session beforehand, comparing null with null would prove nothing.
    expect(before.session).not.toBeNull();
    expect(await receive(carla, [await signedFor(mallory, isNamed)])).toEqual(["dropped"]);
    const after = await stateOfCarla();
    // With no name and no such capability, the envelope looks like one from a lost session, so a
    // single request is right.
    if (isHarmless) expect(after).toEqual(before);
    else expect(after.requests).toHaveLength(1);
  },
);

it("what is passed on again and again has the writer told who we are once", async () => {
  await introduce(carla, anna);
  await useContacts.getState().updateContactCaps(anna.identity.orvelId, [CAP_NAMES_RECIPIENT]);
  const told: number[] = [];
  for (let i = 0; i < 2; i++) {
    await receive(carla, [await signedFor(mallory, false)]);
    const jobs = await db.loadOutboxJobs();
    told.push(jobs.length);
    // Left in the outbox, the first job would be counted again in the second round, which runs
    // within `PAUSE_MS` and has to add none.
    for (const { jobId } of jobs) await db.deleteOutboxJob(jobId);
  }
  expect(told).toEqual([1, 0]);
});

it("what a friend's older desktop seals is read, and a box that can't be read is asked for", async () => {
  await introduce(carla, anna);
  await useContacts.getState().updateContactCaps(anna.identity.orvelId, [CAP_NAMES_RECIPIENT]);
  expect(await receive(carla, [await signedFor(carla, false)])).toEqual(["persisted"]);
  expect(await texts(carla, anna)).toEqual(["between us"]);
  // With sessions and prekey secrets gone, Carla can't read the next text. It has no `epk`, so
  // `mayBeForAnybody` is false and she asks for it despite the capability.
  await db.deleteAllSessions(anna.identity.orvelId);
  await db.clearPrekeySecrets();
  await send(anna, carla, "in a box");
  expect(await receive(carla)).toEqual(["dropped"]);
  expect((await stateOfCarla()).requests).toHaveLength(1);
});

it("a stranger's first words for somebody else make no contact", async () => {
  expect(await receive(carla, [await signedFor(mallory, true)])).toEqual(["dropped"]);
  expect(await db.loadContacts()).toEqual([]);
  // The same words with Carla's own key do make a contact, so it was the name that stopped the
  // first envelope.
  expect(await receive(carla, [await signedFor(carla, true)])).toEqual(["persisted"]);
  expect(await db.loadContacts()).toHaveLength(1);
});
