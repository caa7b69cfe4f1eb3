import { setTimeout as pause } from "node:timers/promises";
import { expect, test } from "vitest";
import { currentMailbox, mailboxAuthProof, mailboxClaim } from "@/net/mailboxId";
import { DAY_MS } from "@/utils/durations";
import { fromB64, toB64 } from "@/utils/encoding";
import { type Phone, startPhones } from "./phone";
import { type Relays, startRelays } from "./relays";
import { until } from "./until";

interface Sent {
  id: string;
  to: string;
}

/** Until each first one writes to the mailbox that only the other one can open. */
async function writeToLists({ aheadMs }: Relays, ...pairs: [Phone, Phone][]): Promise<void> {
  const now = Date.now() + aheadMs;
  for (const [one, other] of pairs) {
    const { mailboxIdB64 } = await other.app.mailbox.getOwnCurrentMailbox(now);
    const { getContactCurrentMailboxId } = one.app.mailbox;
    await until(
      async () => (await getContactCurrentMailboxId(other.orvelId, now)) === mailboxIdB64,
    );
  }
}

async function befriend(relays: Relays, ...phones: Phone[]): Promise<void> {
  const pairs = phones.flatMap((one) =>
    phones.filter((other) => other !== one).map((other): [Phone, Phone] => [one, other]),
  );
  for (const [one, other] of pairs) await one.scan(other);
  await writeToLists(relays, ...pairs);
  for (const { app } of phones) await until(async () => (await app.db.countOutboxJobs()) === 0);
}

/** As an app that has the mailboxes' root: gives what waits there today, and deletes it. */
async function empty({ official }: Relays, root: Uint8Array): Promise<string[]> {
  const mailbox = currentMailbox(root, Date.now());
  const claim = mailboxClaim(mailbox);
  const post = async (path: string, fields: object) => {
    const body = JSON.stringify({ ...claim, ...fields });
    const url = `http://127.0.0.1:${official.port}/mailbox/${path}`;
    return (await fetch(url, { method: "POST", body })).json();
  };
  const visit = async (ackIds: string[]): Promise<string[]> => {
    const { nonce } = await post("challenge", {});
    const sig = toB64(mailboxAuthProof(mailbox.signSecretKey, fromB64(nonce)));
    const { envelopes } = await post("fetch", { nonce, sig, ackIds });
    return envelopes.map(({ id }: Sent) => id);
  };
  const ids = await visit([]);
  expect(await visit(ids)).toEqual([]);
  return ids;
}

test("whoever was blocked can neither delete nor see what waits for the user", async () => {
  const relays = await startRelays();
  const [anna, ben, eve] = await startPhones(relays, "Anna", "Ben", "Eve");
  await befriend(relays, anna, ben, eve);
  await ben.app.contacts.setBlocked(eve.orvelId, true);
  await ben.stop();
  await anna.app.write(ben.orvelId, "meet me at nine");

  const root = await until(() => eve.app.mailbox.getContactMailboxRoot(ben.orvelId));
  expect(await empty(relays, root)).toEqual([]);
  await ben.start();
  await until(async () => (await ben.app.texts(anna.orvelId)).includes("meet me at nine"));
});

/** What went by the recipient's name, on a connection that has its sender's. */
const sentByName = ({ official }: Relays): Sent[] =>
  official.log
    .filter(({ name }) => name === "envelope" || name === "envelope:v2")
    .map(({ body }) => body as Sent);

test("a new status tells the relay of no friendship, and whoever is blocked doesn't get it", async () => {
  const relays = await startRelays();
  const [anna, ben, eve] = await startPhones(relays, "Anna", "Ben", "Eve");
  await befriend(relays, anna, ben, eve);
  await anna.app.contacts.setBlocked(eve.orvelId, true);
  const before = sentByName(relays).length;
  await anna.app.identity.updateStatus("at sea");
  const statusAt = async ({ app }: Phone) => (await app.contacts.get(anna.orvelId))?.status;
  await until(async () => (await statusAt(ben)) === "at sea");
  await until(async () => (await anna.app.db.countOutboxJobs()) === 0);
  expect(sentByName(relays).slice(before)).toEqual([]);
  expect(await statusAt(eve)).not.toBe("at sea");
  await anna.app.contacts.setBlocked(eve.orvelId, false);
  await until(async () => (await statusAt(eve)) === "at sea");
});

test("friends write to each other's lists, also after a link that was tapped, which introduces nobody", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  await anna.app.contacts.addByOrvelId(ben.orvelId);
  await anna.app.write(ben.orvelId, "hello");
  await until(() => ben.app.contacts.get(anna.orvelId));
  await ben.app.contacts.acceptContact(anna.orvelId);
  await writeToLists(relays, [anna, ben], [ben, anna]);

  await ben.app.contacts.setBlocked(anna.orvelId, true);
  await ben.app.identity.updateStatus("at sea");
  await until(async () => (await ben.app.db.countOutboxJobs()) === 0);
  await ben.app.sendPayload(anna.orvelId, { type: "direct_msg", text: "the last word" });
  await until(async () => (await anna.app.texts(ben.orvelId)).includes("the last word"));
  expect(await anna.app.isToldRootInUse()).toBe(false);
});

test("who was away for two months hears of friends who have moved to another relay", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  await befriend(relays, anna, ben);
  await anna.stop();
  await relays.jump(61 * DAY_MS);
  await ben.restart();
  await ben.isOnline();
  expect(await ben.app.moveTo(relays.selfHosted.onion)).toEqual({ ok: true });
  await pause(500);
  await anna.start();
  const { onion } = relays.selfHosted;
  await until(async () => (await anna.app.contacts.get(ben.orvelId))?.relayOnion === onion);
  await anna.app.write(ben.orvelId, "how is it there?");
  await until(async () => (await ben.app.texts(anna.orvelId)).includes("how is it there?"));
});

test("a text to somebody who was away for two months doesn't wait for a mailbox", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  await befriend(relays, anna, ben);
  await ben.stop();
  await relays.jump(61 * DAY_MS);
  await anna.restart();
  await Promise.all([anna.isOnline(), anna.hasMailbox()]);
  const id = await anna.app.write(ben.orvelId, "still there?");
  const sent = (await anna.app.db.loadMessagesByChat(ben.orvelId)).find((one) => one.id === id);
  expect(sent?.deliveryStatus).toBe("sent");
  expect(await anna.app.knowsMailboxes(ben.orvelId)).toBe(false); // random texts are judged by that
});

test("with an older app, which lists no mailboxes, mail goes to those of the root until it is updated", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  await befriend(relays, anna, ben);
  await ben.app.write(anna.orvelId, "before");
  for (const [one, other] of [[anna, ben] as const, [ben, anna] as const]) {
    const mailboxRoot = await one.app.mailbox.getOwnMailboxRootB64();
    const profile = { type: "profile_update", senderName: "Old", mailboxRelay: null, mailboxRoot };
    await one.app.sendPayload(other.orvelId, profile);
    const mailboxId = currentMailbox(fromB64(mailboxRoot), Date.now()).mailboxIdB64;
    const { getContactCurrentMailboxId } = other.app.mailbox;
    await until(
      async () => (await getContactCurrentMailboxId(one.orvelId, Date.now())) === mailboxId,
    );
  }
  await ben.app.write(anna.orvelId, "after");
  await relays.jump(30_000);
  await until(async () => (await anna.app.texts(ben.orvelId)).includes("after"));
  expect(await anna.app.texts(ben.orvelId)).toEqual(["before", "after"]);

  await ben.app.identity.updateStatus("updated"); // with a list, and the answer brings Anna's
  await writeToLists(relays, [anna, ben], [ben, anna]);
});
