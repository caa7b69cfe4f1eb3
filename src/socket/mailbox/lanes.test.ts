/*
 * Drives both ways of getting mail, the connection that stays and the drain by single requests,
 * against a test network with an official and a self-hosted relay. Senders put envelopes into the
 * mailbox of a chosen day, a stub handler records the ids that reach it, and the relay's log shows
 * what was acknowledged. One network serves all tests, so its log and any mail left over carry on
 * from one test to the next: counts taken from the log depend on what ran before.
 */
import { afterAll, afterEach, beforeAll, expect, it, vi } from "vitest";
import { setActiveDbSlot } from "@/db/local";
import { closeForeignRelays, sendViaForeignRelay } from "@/net/foreignRelays";
import {
  epochFor,
  getLastMailboxConnectEpoch,
  getOwnMailboxesForEpochs,
  setLastMailboxConnectEpoch,
} from "@/net/mailboxId";
import { unifiedPush } from "@/platform/unifiedPush";
import { installDistributors } from "@/platform/unifiedPush/index.node";
import type { ReceiveOutcome, WireEnvelope } from "@/types/wire";
import { toB64 } from "@/utils/encoding";
import { type Network, startNetwork } from "../../../relay/network";
import {
  connectMailboxSocket,
  disconnectMailboxSocket,
  fetchMailboxOverTor,
  isMailboxAuthed,
  sendViaMailbox,
} from "../mailboxSocket";

let network: Network;
let ids = 0;

beforeAll(async () => {
  network = await startNetwork({ selfHosted: { mailWorkBits: 8 } });
  process.env.GATEWAY = network.addresses[0];
});
// Without this, connectMailboxSocket would find a login of today still open and return its socket
// before taking the new handler, so mail would go to the handler of the test before.
afterEach(() => {
  disconnectMailboxSocket();
  closeForeignRelays();
});
afterAll(() => network.stop());

const today = epochFor(Date.now());
const ownMailbox = async (epoch: number) =>
  (await getOwnMailboxesForEpochs([epoch]))[0]?.mailboxIdB64 ?? "";

/**
 * The bytes are all zero because the stub handler reads nothing but the id; the counter keeps ids
 * distinct on the shared network.
 */
const envelopeTo = (to: string): WireEnvelope => ({
  id: `envelope-${++ids}`,
  to,
  ciphertext: toB64(new Uint8Array(64)),
  nonce: toB64(new Uint8Array(24)),
  epk: toB64(new Uint8Array(32)),
});

/** A handler that always gives the same answer, and the ids it was given. */
function receiver(outcome: ReceiveOutcome = "persisted") {
  const received: string[] = [];
  // With "retry" the drain neither counts the envelope nor names it to the relay, so it is still
  // there for a later visit.
  const handler = async ({ id }: WireEnvelope) => {
    received.push(id);
    return outcome;
  };
  return { received, handler };
}

const connect = async (handler: Parameters<typeof connectMailboxSocket>[0]) => {
  await connectMailboxSocket(handler);
  // The call before resolves with a socket that may not be logged in yet, and sendViaMailbox gives
  // null until it is.
  await vi.waitFor(() => expect(isMailboxAuthed()).toBe(true));
};

it("gets the mail that waits in today's and yesterday's mailbox", async () => {
  const mail = [envelopeTo(await ownMailbox(today - 1)), envelopeTo(await ownMailbox(today))];
  for (const envelope of mail) {
    expect(await sendViaForeignRelay(network.official, envelope)).toMatchObject({ ok: true });
  }
  const { received, handler } = receiver();
  await connect(handler);
  // Sorted, since the two mailboxes may deliver in either order.
  await vi.waitFor(() => expect(received.sort()).toEqual(mail.map(({ id }) => id)));
  await vi.waitFor(() => {
    const acks = network.official.log.filter(({ name }) => name === "envelope:ack");
    expect(acks).toHaveLength(2);
  });
  const own = envelopeTo(await ownMailbox(today));
  expect(await sendViaMailbox(own)).toEqual({ ok: true, delivered: true });
  await vi.waitFor(() => expect(received).toContain(own.id));
});

it("drains a mailbox without a connection, and has handled mail forgotten", async () => {
  const envelope = envelopeTo(await ownMailbox(today));
  await sendViaForeignRelay(network.official, envelope);
  expect(await fetchMailboxOverTor(receiver("retry").handler)).toBe(0);
  const { received, handler } = receiver();
  expect(await fetchMailboxOverTor(handler)).toBe(1);
  expect(await fetchMailboxOverTor(handler)).toBe(0);
  expect(received).toEqual([envelope.id]);
  // Four requests for three drains. The first handled nothing, so it has nothing to name. The
  // second takes the envelope and visits again at once to name its id; the third drain finds that
  // list already used up.
  const fetches = network.official.log.filter(({ name }) => name === "POST /mailbox/fetch");
  expect(fetches.map(({ body }) => (body as { ackIds?: string[] }).ackIds)).toEqual([
    undefined,
    undefined,
    [envelope.id],
    undefined,
  ]);
});

it("is drained for a profile though the drain of the one before still runs", async () => {
  await sendViaForeignRelay(network.official, envelopeTo(await ownMailbox(today)));
  const before = fetchMailboxOverTor(receiver("retry").handler);
  // Runs are shared by profile slot. Under the same slot the second call would join the "retry"
  // run and also give 0.
  setActiveDbSlot("next");
  expect(await fetchMailboxOverTor(receiver().handler)).toBe(1);
  expect(await before).toBe(0);
  setActiveDbSlot("self");
});

it("works once for a relay that asks for it, over a single connection", async () => {
  const to = await ownMailbox(today - 3);
  const answers = await Promise.all(
    [envelopeTo(to), envelopeTo(to)].map((mail) => sendViaForeignRelay(network.selfHosted, mail)),
  );
  expect(answers).toEqual([
    { ok: true, delivered: false },
    { ok: true, delivered: false },
  ]);
  const sent = network.selfHosted.log.map(({ name }) => name);
  expect(sent.filter((name) => name === "mailbox:auth:response")).toHaveLength(1);

  const onionUrl = `http://${network.selfHosted.onion}`;
  const { received, handler } = receiver();
  // Naming a relay or days bypasses the run shared by slot, so this always starts a drain of its
  // own.
  expect(await fetchMailboxOverTor(handler, { onionUrl, epochs: [today - 3, today] })).toBe(2);
  expect(received).toHaveLength(2);
});

it("reaches a relay again after it was away", async () => {
  const { received, handler } = receiver();
  await connect(handler);
  network.official.dropConnections();
  await vi.waitFor(() => expect(isMailboxAuthed()).toBe(false));
  // The reconnect timer waits at least 12 s, far beyond waitFor's default of one second, so it
  // can't be what brings the login back here.
  await vi.waitFor(() => expect(isMailboxAuthed()).toBe(true));
  const mail = envelopeTo(await ownMailbox(today));
  await sendViaMailbox(mail);
  await vi.waitFor(() => expect(received).toContain(mail.id));
});

it("fetches the oldest mail apart where the coming days take its place, and visits again what it leaves", async () => {
  installDistributors("a.distributor");
  await unifiedPush.module()?.saveDistributor("a.distributor");
  // With a distributor saved, 7 coming days are bound first, which leaves 24 of the 31 places for
  // days before. So today - 24 is the last day that the login binds, and today - 25 to today - 31
  // are emptied by separate requests.
  const mail = [envelopeTo(await ownMailbox(today - 31)), envelopeTo(await ownMailbox(today - 24))];
  for (const envelope of mail) await sendViaForeignRelay(network.official, envelope);
  const ids = mail.map(({ id }) => id);
  const getMail = async (slot: string, outcome: ReceiveOutcome) => {
    setActiveDbSlot(slot);
    await setLastMailboxConnectEpoch(today - 32);
    const { received, handler } = receiver(outcome);
    await connect(handler);
    await vi.waitFor(() => expect(received).toEqual(expect.arrayContaining(ids)));
  };
  await getMail("closed", "retry");
  disconnectMailboxSocket();
  // The daily visit to older days is noted per profile, so the visit made for "closed" doesn't
  // stop this one.
  await getMail("open", "persisted");
  // The newest day emptied apart is today - 25, hence the day after it. Today itself would be
  // noted only once the login has lasted a minute.
  await vi.waitFor(async () => expect(await getLastMailboxConnectEpoch()).toBe(today - 24));
  expect(await getLastMailboxConnectEpoch("closed")).toBe(today - 32);
  await unifiedPush.module()?.removeDistributor();
  setActiveDbSlot("self");
});
