import { test } from "vitest";
import { passPatience, passUntil } from "./byName";
import { seesTexts, startFriends, ways } from "./friends";
import { startRelays } from "./relays";
import { until } from "./until";

const HOUR_MS = 3_600_000;
/** To apps from before them a text comes again under the id that the relay knows. */
const withoutInnerIds = ["inner-ids"];

test.each(ways)(
  "a text that can't be read is asked for until it is there: %s",
  async (_, isGreater) => {
    const relays = await startRelays({ takesIdsOnce: true });
    const [loser, peer] = await startFriends(relays, isGreater);
    await relays.jump(50_000);
    await loser.app.db.deleteAllSessions(peer.orvelId);
    for (const name of ["prekeys:fetch", "envelope", "envelope:v2"]) {
      relays.official.spoil(name, { answer: { ok: false, error: "busy" } });
    }
    await peer.app.write(loser.orvelId, "read me");
    await seesTexts(loser, peer, ["hello", "hi", "read me"]);
  },
);

test.each(ways)(
  "killed before it could ask, a phone asks at its next start: %s",
  async (_, isGreater) => {
    const relays = await startRelays();
    const [loser, peer] = await startFriends(relays, isGreater);
    await relays.jump(50_000);
    await loser.app.db.deleteAllSessions(peer.orvelId);
    relays.official.spoil("prekeys:fetch", { dropped: true });
    const acknowledged = () =>
      relays.official.log.filter(({ name }) => name === "envelope:ack").length;
    const before = acknowledged();
    await peer.app.write(loser.orvelId, "read me");
    await until(() => acknowledged() > before);
    await loser.kill();
    relays.official.spoil("prekeys:fetch", { delayMs: 0 });
    await loser.start();
    await seesTexts(loser, peer, ["hello", "hi", "read me"]);
  },
);

test("a text that came by two ways is deleted once, and not the repeat of it", async () => {
  const relays = await startRelays({ takesIdsOnce: true });
  const [loser, peer] = await startFriends(relays, true, withoutInnerIds);
  await loser.app.db.deleteAllSessions(peer.orvelId);
  await loser.stop();
  const id = await peer.app.write(loser.orvelId, "read me");
  await relays.jump(50_000);
  await peer.cut();
  const { log } = relays.official;
  const start = log.length;
  const hasSeen = (name: RegExp, key = "", value = "") =>
    log
      .slice(start)
      .some((one) => name.test(one.name) && (!key || Object(one.body)[key] === value));
  await loser.start();
  await until(() => hasSeen(/^POST .mailbox.fetch$/) && hasSeen(/^envelope:ack$/, "id", id));
  await until(() => hasSeen(/^envelope$/, "to", peer.orvelId)); // it has asked
  await loser.cut();
  await peer.restore();
  await peer.background();
  await peer.foreground();
  await until(() => hasSeen(/^envelope:(mb|v2)$/, "id", id));

  relays.official.spoil("mailbox:auth:response", { delayMs: 500 }); // the mailbox is visited first
  await loser.restore();
  await loser.background();
  await loser.foreground();
  await seesTexts(loser, peer, ["hello", "hi", "read me"]);
});

test.each(ways)(
  "a repeat that the relay drops, for it still keeps the first text, is asked for again: %s",
  async (_, isGreater) => {
    const relays = await startRelays({ takesIdsOnce: true });
    const [loser, peer] = await startFriends(relays, isGreater, withoutInnerIds);
    await relays.jump(50_000);
    await loser.app.db.deleteAllSessions(peer.orvelId);
    const { log } = relays.official;
    relays.official.spoil("envelope:ack", { dropped: true, times: 1000 });
    const id = await peer.app.write(loser.orvelId, "read me");
    const sent = () =>
      log.filter(({ name, body }) => /^envelope:(mb|v2)$/.test(name) && Object(body).id === id);
    await until(() => sent().length > 1);
    relays.official.spoil("envelope:ack", { delayMs: 0 });
    await loser.restart();
    await until(async () => {
      await relays.jump(5_000);
      return (await loser.app.texts(peer.orvelId)).includes("read me");
    });
    await seesTexts(loser, peer, ["hello", "hi", "read me"]);
  },
);

test.each(ways)(
  "also when it was repeated before the first one could be fetched: %s",
  async (_, isGreater) => {
    const relays = await startRelays({ takesIdsOnce: true });
    const [loser, peer] = await startFriends(relays, isGreater, withoutInnerIds);
    const { log } = relays.official;
    await loser.app.db.deleteAllSessions(peer.orvelId);
    await loser.stop();
    const id = await peer.app.write(loser.orvelId, "read me");
    await relays.jump(HOUR_MS);
    await peer.restart();
    await peer.hasMailbox();
    const mailboxes = ["mailbox:auth:response", "POST /mailbox/fetch"];
    for (const name of mailboxes) relays.official.spoil(name, { dropped: true, times: 1000 });
    await loser.start();
    await loser.isOnline();
    const writeByName = async (text: string) => {
      void loser.app.write(peer.orvelId, text).catch(() => {});
      await passPatience(relays);
      await passUntil(relays, async () => (await peer.app.texts(loser.orvelId)).includes(text));
    };
    await writeByName("back again");
    await until(async () => (await loser.app.db.loadHearing(peer.orvelId)).readAt > 0);
    await until(() => log.filter(({ body }) => Object(body).id === id).length > 1);
    await writeByName("what's new?");
    for (const name of mailboxes) relays.official.spoil(name, { delayMs: 0 });
    await until(async () => {
      await relays.jump(5_000);
      return (await loser.app.texts(peer.orvelId)).includes("read me");
    });
  },
);

test("what has to leave once more isn't given up after a day", async () => {
  const relays = await startRelays();
  const [loser, peer] = await startFriends(relays, true);
  await relays.jump(50_000);
  await loser.app.db.deleteAllSessions(peer.orvelId);
  relays.official.spoil("prekeys:fetch", { delayMs: 500 }); // the request isn't there at once
  const id = await peer.app.write(loser.orvelId, "read me");
  const sending = ["envelope:mb", "envelope:v2"];
  const busy = { answer: { ok: false, error: "busy" }, times: 1000 };
  for (const name of sending) relays.official.spoil(name, busy);
  await until(async () => (await peer.app.db.loadOutboxJobs()).some(({ msgId }) => msgId === id));
  await relays.jump(50 * HOUR_MS);
  for (const name of sending) relays.official.spoil(name, { delayMs: 0 });
  await until(async () => {
    await relays.jump(10_000);
    return (await loser.app.texts(peer.orvelId)).includes("read me");
  });
});
