import { expect, test } from "vitest";
import { DAY_MS } from "@/utils/durations";
import { startPhones } from "./phone";
import { startRelays } from "./relays";
import { until } from "./until";

/** Signed, and so refused with the relay's time. */
const REQUEST = "GET /turn/credentials";

test("after a relay has lied about its time, friends know the mailbox of today again", async () => {
  const relays = await startRelays();
  const { official } = relays;
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  await Promise.all([anna.scan(ben), ben.scan(anna)]);
  const mailboxKnown = () => ben.app.mailbox.getContactCurrentMailboxId(anna.orvelId, Date.now());
  const listOf = async () => {
    const { mailboxIdB64 } = await anna.app.mailbox.getOwnCurrentMailbox(Date.now());
    return mailboxIdB64;
  };
  await until(async () => (await mailboxKnown()) === (await listOf()));
  await until(async () => (await anna.app.db.countOutboxJobs()) === 0);

  const now = Date.now() + 29 * DAY_MS;
  const lie = { status: 401, answer: { error: "stale_signature", now } };
  official.spoil(REQUEST, { ...lie, times: Number.POSITIVE_INFINITY });
  const countRequests = () => official.log.filter(({ name }) => name === REQUEST).length;
  const before = countRequests();
  await Promise.all([anna.restart(), ben.restart()]);
  await until(() => countRequests() >= before + 4); // both have asked again with the time that they were told
  official.dropConnections(); // the next login tells the list of that day
  await until(async () => (await mailboxKnown()) === null);

  official.spoil(REQUEST, { delayMs: 1_000, times: 4 });
  await Promise.all([anna.restart(), ben.restart()]);
  await until(async () => (await mailboxKnown()) === (await listOf()));
  await ben.app.write(anna.orvelId, "hello");
  await until(async () => (await anna.app.texts(ben.orvelId)).includes("hello"));
});

test("a relay that says it is months later learns from no text who writes to whom", async () => {
  const relays = await startRelays();
  const { official } = relays;
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  await Promise.all([anna.scan(ben), ben.scan(anna)]);
  await anna.app.write(ben.orvelId, "hello");
  await until(async () => (await ben.app.texts(anna.orvelId)).includes("hello"));
  const hasList = async () =>
    (await anna.app.contacts.get(ben.orvelId))?.caps?.includes("mailbox-list");
  await until(hasList);
  await until(async () => (await anna.app.db.countOutboxJobs()) === 0);

  const lie = { error: "stale_signature", now: Date.now() + 70 * DAY_MS };
  official.spoil(REQUEST, { status: 401, answer: lie, times: Number.POSITIVE_INFINITY });
  const countRequests = () => official.log.filter(({ name }) => name === REQUEST).length;
  const before = countRequests();
  await anna.restart();
  await until(() => countRequests() >= before + 2); // asked again with the time that it was told
  const start = official.log.length;
  void anna.app.write(ben.orvelId, "between us").catch(() => {});
  await until(async () => (await anna.app.texts(ben.orvelId)).includes("between us"));
  await until(async () => {
    const jobs = await anna.app.db.loadOutboxJobs();
    return jobs.length === 0 || jobs.some(({ attempts }) => attempts > 0);
  });
  const named = official.log.slice(start).filter(({ name }) => /^envelope(:v2)?$/.test(name));
  expect(named).toEqual([]);
});
