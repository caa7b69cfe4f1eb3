import { test } from "vitest";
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
