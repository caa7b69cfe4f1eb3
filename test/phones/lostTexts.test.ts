import { expect, test } from "vitest";
import { startPhones } from "./phone";
import { type Relays, startRelays } from "./relays";
import { until } from "./until";

const SENDING = ["envelope:mb", "envelope", "envelope:v2"];

/** The relay says that it has taken what is sent meanwhile, and stores nothing. */
async function whileForgetful({ official }: Relays, write: () => Promise<void>): Promise<void> {
  for (const name of SENDING) official.spoil(name, { answer: { ok: true }, times: 1000 });
  await write();
  for (const name of SENDING) official.spoil(name, {});
}

test.each(["a friend", "a group"])(
  "what the relay has taken and lost comes again, in its place: from %s",
  async (writer) => {
    const relays = await startRelays();
    const [anna, ben] = await startPhones(relays, "Anna", "Ben");
    await anna.scan(ben);
    await ben.scan(anna);
    const groupId = await anna.app.makeGroup("Friends", [ben.orvelId]);
    await until(async () => ben.app.db.getGroup(groupId));
    const isFriend = writer === "a friend";
    const chatId = isFriend ? anna.orvelId : groupId;
    const write = async (text: string) => {
      if (isFriend) await anna.app.write(ben.orvelId, text, undefined, text);
      else await anna.app.writeToGroup(groupId, text, undefined, text);
      await until(async () => (await anna.app.db.countOutboxJobs()) === 0);
    };
    const read = async () =>
      (await ben.app.texts(chatId)).map((text) => text.replace("Anna: ", "")).slice(-4);
    await write("one");
    await until(async () => (await read()).includes("one"));
    await until(async () => (await ben.app.db.countOutboxJobs()) === 0);

    await whileForgetful(relays, async () => {
      await write("two");
      await write("three");
    });
    const { official } = relays;
    const start = official.log.length;
    await write("four");
    await until(async () => (await read()).includes("four"));
    await ben.restart();
    await until(async () => {
      await relays.jump(5_000);
      return (await read()).includes("two");
    });
    await until(async () => (await read()).includes("three"));
    expect(await read()).toEqual(["one", "two", "three", "four"]);
    expect(await ben.app.db.loadGaps(anna.orvelId, true)).toBeNull();
    // By name, the relay would learn who writes to whom.
    expect(official.log.slice(start).filter(({ name }) => SENDING.indexOf(name) > 0)).toEqual([]);
  },
);

test("what somebody wrote while blocked stays away, also when a text after that is lost", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  await anna.scan(ben);
  await ben.scan(anna);
  const write = async (text: string) => {
    await anna.app.write(ben.orvelId, text, undefined, text);
    await until(async () => (await anna.app.db.countOutboxJobs()) === 0);
  };
  const read = () => ben.app.texts(anna.orvelId);
  await write("one");
  await until(async () => (await read()).includes("one"));
  await ben.app.contacts.setBlocked(anna.orvelId, true);
  await relays.jump(20_000);
  await write("two");
  await relays.jump(20_000);
  await ben.app.contacts.setBlocked(anna.orvelId, false);
  await relays.jump(20_000);
  await write("three");
  await until(async () => (await read()).includes("three"));

  await whileForgetful(relays, () => write("four"));
  await write("five");
  await until(async () => {
    await relays.jump(5_000);
    return (await read()).includes("four");
  });
  expect(await read()).toEqual(["one", "three", "four", "five"]);
});

test.each(["swallows", "doesn't answer to"])(
  "a relay that %s a text by name doesn't learn whose mailbox gets it then",
  async (how) => {
    const relays = await startRelays();
    const { official } = relays;
    const [anna, ben] = await startPhones(relays, "Anna", "Ben");
    await anna.app.contacts.addByOrvelId(ben.orvelId);
    await ben.app.contacts.addByOrvelId(anna.orvelId);
    const isSwallowed = how === "swallows";
    const trouble = isSwallowed ? { answer: { ok: true } } : { lost: true as const };
    for (const name of SENDING) official.spoil(name, { ...trouble, times: 1000 });
    void anna.app.write(ben.orvelId, "one").catch(() => {});
    await until(() => official.log.some(({ name }) => SENDING.includes(name)));
    if (isSwallowed) await until(async () => (await anna.app.db.countOutboxJobs()) === 0);
    for (const name of SENDING) official.spoil(name, {});
    await ben.app.write(anna.orvelId, "hi");
    await until(() => anna.app.mailbox.getContactMailboxRoot(ben.orvelId));
    await anna.app.write(ben.orvelId, "two").catch(() => {});
    await until(async () => {
      await relays.jump(5_000);
      return (
        (await ben.app.texts(anna.orvelId)).includes("one") &&
        (await anna.app.db.countOutboxJobs()) === 0
      );
    });
    const idsOf = (...names: string[]) =>
      official.log.flatMap(({ name, body }) =>
        names.includes(name) ? [(body as { id: string }).id] : [],
      );
    const named = new Set(idsOf("envelope", "envelope:v2"));
    expect(idsOf("envelope:mb").filter((id) => named.has(id))).toEqual([]);
  },
);
