/*
 * Sends typing signs, read receipts and deletions to a fake relay, and looks at what arrives there
 * and what stays in the outbox. The identity is made once, but the outbox is emptied and a peer
 * added before each test, since the tests count jobs and envelopes.
 */
import { afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { createIdentity, type Identity } from "@/crypto/identity";
import { vault } from "@/crypto/vault";
import { hurryFailingJobs, loadOutboxJobs, withDb } from "@/db/local";
import { useContacts } from "@/store/contacts";
import { useIdentity } from "@/store/identity";
import { usePreferences } from "@/store/preferences";
import type { Contact } from "@/types/contact";
import { addPeer, goOffline, logInToFakeRelay } from "../../test/fakeRelay";
import {
  emitTyping,
  sendDeleteForEveryone,
  sendReadReceipts,
  shouldSendSealedTyping,
} from "./controlMessages";
import { cancelOutboxScheduler, flushOutbox } from "./outbox";

let me: Identity;
let ana: Contact;

beforeAll(async () => {
  await vault.unlock("self");
  me = createIdentity();
  useIdentity.setState({ identity: me, status: "ready" });
});
beforeEach(async () => {
  await withDb((db) => db.execute("DELETE FROM outbox"));
  ana = await addPeer();
});
afterEach(() => {
  cancelOutboxScheduler();
  goOffline();
});

const started = { isTyping: true, at: 1000 };
const stopped = { isTyping: false, at: 1000 };

// The refresh time is 4000 ms: after a start at 1000, 4999 is 3999 ms later and too early, while
// 5000 is just enough. A change of state doesn't wait, and a stop is sent only after a start.
test.each([
  [undefined, true, 1000, true],
  [started, true, 4999, false],
  [started, true, 5000, true],
  [stopped, true, 1001, true],
  [undefined, false, 1000, false],
  [started, false, 1001, true],
  [stopped, false, 9000, false],
])("after %o, typing %s at %d is sent: %s", (last, isTyping, now, isSent) => {
  expect(shouldSendSealedTyping(last, isTyping, now)).toBe(isSent);
});

test("typing needs a connection; receipts and a deletion wait for one", async () => {
  emitTyping(ana.orvelId, true);
  sendReadReceipts(ana.orvelId, ["one"]);
  // The receipt is queued in the background. Without this wait the deletion could come first, and
  // the order is checked below.
  await vi.waitFor(async () => expect(await loadOutboxJobs()).toHaveLength(1));
  await sendDeleteForEveryone(ana.orvelId, "two");
  const waiting = (await loadOutboxJobs()).map(({ payload }) => JSON.parse(payload));
  expect(waiting.map(({ type, text }) => [type, text])).toEqual([
    ["read_receipt", '["one"]'],
    ["msg_delete", "two"],
  ]);

  const { envelopes } = logInToFakeRelay();
  emitTyping(ana.orvelId, true);
  emitTyping(ana.orvelId, true);
  sendReadReceipts(ana.orvelId, []);
  sendReadReceipts(ana.orvelId, ["three"]);
  // Two from the outbox, one typing sign and one receipt: the second sign falls within the refresh
  // time, and an empty list sends nothing. The sign dropped offline wasn't noted as sent, or it
  // would hold up the first one here.
  await vi.waitFor(() => expect(envelopes()).toHaveLength(4)); // with what has waited
  expect(new Set(envelopes().map(({ wakeHint }) => wakeHint))).toEqual(new Set(["silent"]));
});

test.each([
  ["has blocked the writer", () => useContacts.getState().setBlocked(ana.orvelId, true)],
  ["no longer tells it", () => usePreferences.getState().set("readReceipts", false)],
])("what was read in a bad network stays a secret once the user %s", async (_, decide) => {
  await usePreferences.getState().hydrate();
  await usePreferences.getState().set("readReceipts", true);
  logInToFakeRelay(() => ({ ok: false, error: "busy" }));
  sendReadReceipts(ana.orvelId, ["one"]);
  // A counted attempt shows that the receipt was queued and tried before the user decides.
  await vi.waitFor(async () => expect((await loadOutboxJobs())[0]?.attempts).toBeGreaterThan(0));
  goOffline();
  await flushOutbox(me); // ends once no attempt is under way

  await decide();
  const { envelopes } = logInToFakeRelay();
  await hurryFailingJobs(0);
  await flushOutbox(me);
  expect(envelopes()).toHaveLength(0);
  // The job has to be gone as well, or the receipt could still leave later.
  expect(await loadOutboxJobs()).toEqual([]);
});
