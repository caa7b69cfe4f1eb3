import { expect, test } from "vitest";
import { passPatience, passUntil, withholdMailbox } from "./byName";
import { type Phone, startPhones } from "./phone";
import { type Relays, startRelays } from "./relays";
import { until } from "./until";

interface Sent {
  id: string;
  to: string;
  wakeHint?: string;
}

const sentAs = ({ official }: Relays, ...events: string[]): Sent[] =>
  official.log.filter(({ name }) => events.includes(name)).map(({ body }) => body as Sent);

/** Two who have written to each other. Ben's closed app can be woken. */
async function startPair() {
  const relays = await startRelays();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  await anna.scan(ben);
  await ben.scan(anna);
  await anna.app.write(ben.orvelId, "hello");
  await until(() => ben.tray.items.length === 1);
  await ben.app.write(anna.orvelId, "hi");
  await until(() => anna.tray.items.length === 1);
  const groupId = await anna.app.makeGroup("Hikers", [ben.orvelId]);
  await until(async () => (await ben.app.texts(groupId)).length > 0);
  await ben.app.installDistributors("io.heckel.ntfy");
  await ben.app.unifiedPushChoice.chooseDistributor("io.heckel.ntfy", String);
  await until(() => sentAs(relays, "mailbox:push:endpoint").length >= 8);
  await ben.stop();
  const wakeUps = () => sentAs(relays, "envelope:mb").filter(({ wakeHint }) => !wakeHint);
  return { relays, anna, ben, groupId, wakeUps };
}

const hears = ({ app }: Phone, chatId: string, text: string) =>
  until(async () => (await app.texts(chatId)).some((one) => one.endsWith(text)));

test.each(["a text", "a text to a group", "a scheduled text"])(
  "%s that went by name wakes a closed phone, though its sender's app was closed too",
  async (what) => {
    const { relays, anna, ben, groupId, wakeUps } = await startPair();
    const before = wakeUps().length;
    const shown = ben.tray.items.length;
    const letMailboxesIn = await withholdMailbox(relays, anna);
    const text = "are you there?";
    const byName = () =>
      sentAs(relays, "envelope", "envelope:v2").filter(
        ({ to, wakeHint }) => to === ben.orvelId && !wakeHint,
      );
    const byNameBefore = byName().length;
    if (what === "a text") await anna.app.write(ben.orvelId, text).catch(() => {});
    else if (what === "a text to a group") await anna.app.writeToGroup(groupId, text);
    else await anna.app.schedule(ben.orvelId, text, Date.now());
    await until(async () => (await anna.app.db.countOutboxJobs()) > 0);
    expect(byName()).toHaveLength(byNameBefore);
    await passPatience(relays);
    await passUntil(relays, () => byName().length > byNameBefore);
    await until(async () => (await anna.app.db.countOutboxJobs()) === 0);
    await until(async () =>
      (await anna.app.scheduled.scheduled()).every(({ status }) => status === "sent"),
    );
    await anna.stop();
    letMailboxesIn();

    await anna.start("scheduled messages"); // what the system does every quarter of an hour
    await passUntil(relays, () => ben.tray.items.length > shown);
    expect(wakeUps().length).toBeGreaterThan(before);
    expect(byName().map(({ id }) => id)).not.toContain(wakeUps().at(-1)?.id);
    const chatId = what === "a text to a group" ? groupId : anna.orvelId;
    await hears(ben, chatId, text);
  },
);
