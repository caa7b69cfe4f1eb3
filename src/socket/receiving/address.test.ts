/*
 * Calls keepAddress with hand-made envelopes against the local database, then checks what waits in
 * the outbox and which address is kept. Before each test the outbox, messages and contacts are
 * emptied and a new peer is given a mailbox root, so that a later move finds an old address to
 * compare with. Texts are put into the message store directly. A change of address queues them,
 * and sendAll empties the outbox as a relay would, so its count tells how many were repeated.
 */
import { setImmediate as pause } from "node:timers/promises";
import { beforeAll, beforeEach, expect, test, vi } from "vitest";
import { createIdentity, type Identity } from "@/crypto/identity";
import { vault } from "@/crypto/vault";
import { endOutboxJob, loadOutboxJobs, saveMessage, withDb } from "@/db/local";
import { epochFor, generateMailboxRoot, getContactMailboxRoot } from "@/net/mailboxId";
import { LIST_DAYS, type MailboxList } from "@/net/mailboxList";
import { learnRelayTime } from "@/net/relayClock";
import { findPeer, useContacts } from "@/store/contacts";
import type { Contact } from "@/types/contact";
import type { Message } from "@/types/message";
import type { WireEnvelope } from "@/types/wire";
import { DAY_MS } from "@/utils/durations";
import { toB64 } from "@/utils/encoding";
import { ss } from "@/utils/secureStore";
import { addPeer } from "../../../test/fakeRelay";
import { repeatMessages } from "../outbox/repeatMessages";
import { withSessionLock } from "../sessions/lock";
import { keepAddress } from "./address";
import { parseReceivedEnvelope } from "./envelope";
import type { ReceivedEnvelope } from "./readInSession";

let me: Identity;
let ana: Contact;

beforeAll(async () => {
  await vault.unlock("self");
  me = createIdentity();
});
beforeEach(async () => {
  await withDb((db) =>
    db.execute("DELETE FROM outbox; DELETE FROM messages; DELETE FROM contacts"),
  );
  ana = await addPeer();
  await move();
});

/**
 * Without an argument the root is a new one, as from another phone. No list comes with it, so
 * keepAddress drops the one it had. `ana` is looked up at each call, since some tests put another
 * peer there.
 */
const move = (mailboxRoot = toB64(generateMailboxRoot())) =>
  keepAddress({ contact: ana, identity: me, envelope: {} } as ReceivedEnvelope, { mailboxRoot });

/**
 * `fields` is spread last, so a test can replace the status "sent", with which a text is due for a
 * repeat.
 */
const write = (id: string, createdAt: number, fields: Partial<Message> = {}) =>
  saveMessage({
    ...{ id, chatId: ana.orvelId, direction: "out", body: id, type: "text", createdAt },
    ...{ deliveryStatus: "sent", ...fields },
  });

const waiting = async () => (await loadOutboxJobs()).map(({ msgId }) => msgId);

/** A relay has taken all that waits. */
async function sendAll() {
  const jobs = await loadOutboxJobs();
  for (const job of jobs) await endOutboxJob(job, job.msgId, "sent");
  return jobs.length;
}

test("what went to the mailboxes of before waits again in its order, for as long as it can be read", async () => {
  const now = Date.now();
  const ids = Array.from({ length: 230 }, (_, i) => `m${i}`);
  // One millisecond apart from 59 days ago on, so the expected order follows from the times. "too
  // old" is at 61 days: the limit lies between the two.
  for (const [i, id] of ids.entries()) await write(id, now - 59 * DAY_MS + i);
  await write("too old", now - 61 * DAY_MS);
  await write("read", now - 5_000, { deliveryStatus: "read" });
  await write("over", now - 4_000, { expiresAt: now - 1 });
  await write("with a timer", now - 3_000, { expiresAt: now + 60_000 });
  await move();
  expect(await waiting()).toEqual([...ids, "with a timer"]);
});

test("one that is just leaving for the mailboxes of before leaves once more", async () => {
  await write("leaving", Date.now());
  await move();
  // Held like a send under way while the next move queues the text again. Ending this job
  // afterwards must not take away the newer wait.
  const [job] = await loadOutboxJobs();
  await move();
  if (job) await endOutboxJob(job, "leaving", "sent");
  expect(await waiting()).toEqual(["leaving"]);
});

test("a kill before the new mailboxes are stored costs nothing", async () => {
  await write("sent", Date.now());
  const root = generateMailboxRoot();
  // keepAddress queues the repeats before it stores the root, so this failure leaves them in the
  // outbox and the old root in place.
  vi.spyOn(ss, "set").mockRejectedValueOnce(new Error("killed"));
  await expect(move(toB64(root))).rejects.toThrow("killed");
  await sendAll(); // still to those of before
  // The stored root is still the old one, so this one counts as new again and the text is queued a
  // second time. Once it is stored, telling it again queues nothing.
  await move(toB64(root));
  expect(await waiting()).toEqual(["sent"]);
  expect(await getContactMailboxRoot(ana.orvelId)).toEqual(root);
  await sendAll();
  await move(toB64(root));
  expect(await waiting()).toEqual([]);
});

test("only a list with another mailbox for today, and no older one, has texts repeated", async () => {
  const now = Date.now();
  const mailboxRoot = toB64(generateMailboxRoot());
  const today = epochFor(now);
  const listFrom = (firstDay: number, id = 1) => {
    // All 16 bytes of a day's entry hold id + day, cut to a byte. So lists with the same `id`
    // agree on the days they share: today is entry 20 of the list from today - 20 and entry 0 of
    // the one from today, and both give 1 + today.
    const ids = new Uint8Array(LIST_DAYS * 16).map((_, i) => id + firstDay + Math.floor(i / 16));
    return { firstDay, ids };
  };
  const tell = (mailboxes: MailboxList | null, createdAt: number) => {
    const received = { contact: ana, identity: me, envelope: { createdAt } };
    return keepAddress(received as ReceivedEnvelope, { mailboxRoot, mailboxes });
  };
  // Told before anything is written, so the new root has nothing to repeat and the counts below
  // come from the lists alone.
  await tell(null, now);
  await write("sent", now);
  const repeated: number[] = [];
  // Rows are in order of arrival, `createdAt` in order of writing. The third is older than the
  // second (1 < 3) and changes nothing. The last takes the list away, which changes today's
  // mailbox once more.
  for (const [mailboxes, createdAt] of [
    [listFrom(today - 20), now + 2],
    [listFrom(today), now + 3], // the next one
    [null, now + 1],
    [listFrom(today, 9), now + 4],
    [null, now + 5],
  ] as const) {
    await tell(mailboxes, createdAt);
    repeated.push(await sendAll());
  }
  expect(repeated).toEqual([1, 0, 0, 1, 1]);
});

// Functions, because this table is built before the hooks have set `ana` and `me`.
test.each([
  ["moves", () => move()],
  ["asks for everything", () => repeatMessages(ana, me, 1)],
])("a peer that %s all the time isn't sent two months again each time", async (_, demand) => {
  for (let i = 0; i < 20; i++) await write(`m${i}`, Date.now() - DAY_MS);
  let sent = 0;
  for (let i = 0; i < 100; i++) {
    await demand();
    sent += await sendAll();
  }
  // 100 demands for 20 texts could make 2,000 sends, but repeating ends at 200. That must not hold
  // back a text written later.
  expect(sent).toBe(20 * 10);
  await write("new", Date.now());
  await demand();
  expect(await waiting()).toEqual(["new"]);
});

test("what a lost phone has told doesn't take the place of a code that is read meanwhile", async () => {
  const relay = { onion: `${"b".repeat(56)}.onion` };
  const tell = (ageMs: number) => {
    const envelope = { createdAt: Date.now() - ageMs };
    const received = { contact: ana, identity: me, envelope } as ReceivedEnvelope;
    const mailboxRoot = toB64(generateMailboxRoot());
    // Under the peer's session lock, as decryptAndAppend holds it when mail is read.
    return withSessionLock(ana.orvelId, () => keepAddress(received, { mailboxRoot }));
  };
  for (let turns = 0; turns < 8; turns++) {
    ana = await addPeer();
    await tell(120_000);
    for (let i = 0; i < 10; i++) await write(`m${turns} ${i}`, Date.now());
    const root = generateMailboxRoot();
    const { orvelId, publicKeyB64 } = ana;
    const { addFromQR } = useContacts.getState();
    const scanning = addFromQR(orvelId, publicKeyB64, null, relay, toB64(root));
    // From none to seven turns of the event loop, so that the mail meets the scan at a different
    // step in each round.
    for (let i = 0; i < turns; i++) await pause();
    // Newer than what was told 120 s ago, so that alone doesn't make it outdated: the code has to
    // win over it.
    await tell(60_000);
    await scanning;
    expect(await getContactMailboxRoot(orvelId)).toEqual(root);
    // The mail names no relay, so keepAddress writes back the one it found. Found before the scan
    // and written after it, that would undo the scan.
    expect((await findPeer(orvelId))?.relayOnion).toBe(relay.onion);
  }
});

test("who has moved to another relay stays there, though older mail comes later", async () => {
  const mailboxRoot = toB64(generateMailboxRoot());
  const now = Date.now();
  const tell = async (relayOnion: string | null, order: number) => {
    const contact = (await findPeer(ana.orvelId)) ?? ana;
    const envelope = { createdAt: now + order };
    const received = { contact, identity: me, envelope } as ReceivedEnvelope;
    // With null instead of nothing, the time is stored although the root stays the same. Otherwise
    // 3 would leave no trace, and 2 would be compared with 1 and pass as news.
    await keepAddress(received, { relayOnion, mailboxRoot, mailboxes: null });
    return (await findPeer(ana.orvelId))?.relayOnion;
  };
  const onion = `${"b".repeat(56)}.onion`;
  expect(await tell(null, 1)).toBeNull();
  expect(await tell(onion, 3)).toBe(onion);
  expect(await tell(null, 2)).toBe(onion);
  expect(await tell(null, 4)).toBeNull();
});

test("the latest word counts also where the relay corrects this phone's clock while it is read", async () => {
  const ahead = 3_600_000; // this phone is, and doesn't know it yet
  const come = (relayTime: number) =>
    parseReceivedEnvelope({ id: "e", ciphertext: "c", createdAt: relayTime });
  const tell = async (envelope: WireEnvelope | null) => {
    const mailboxRoot = toB64(generateMailboxRoot());
    await keepAddress({ contact: ana, identity: me, envelope } as ReceivedEnvelope, {
      mailboxRoot,
    });
    return mailboxRoot;
  };
  ana = await addPeer();
  const relayTime = Date.now() - ahead;
  await tell(come(relayTime - 60_000));
  // Parsed before the clock is corrected and kept after it, so its time has to stay comparable
  // with the one stored before.
  const latest = come(relayTime);
  learnRelayTime(JSON.stringify({ error: "stale_signature", now: relayTime }));
  const mailboxRoot = await tell(latest);
  expect(toB64((await getContactMailboxRoot(ana.orvelId)) ?? new Uint8Array())).toBe(mailboxRoot);
});
