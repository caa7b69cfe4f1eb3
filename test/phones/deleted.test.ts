import { randomBytes } from "node:crypto";
import { expect, test } from "vitest";
import { passUntil } from "./byName";
import { type Phone, startPhone } from "./phone";
import { type Relays, startRelays } from "./relays";
import { until } from "./until";

const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;

type Friends = [anna: Phone, ben: Phone];

const hasSentAll = ({ app }: Phone) => until(async () => (await app.db.countOutboxJobs()) === 0);

async function startFriends(relays: Relays): Promise<Friends> {
  const anna = await startPhone({ relays, name: "Anna" });
  // What he writes seems to be later than it is.
  const ben = await startPhone({ relays, name: "Ben", clockAheadMs: 20_000 });
  await anna.scan(ben);
  await ben.scan(anna);
  const read = ({ app }: Phone, other: Phone, count: number) =>
    until(async () => (await app.texts(other.orvelId)).length === count);
  await ben.app.write(anna.orvelId, "long ago");
  await read(anna, ben, 1);
  await relays.jump(2 * MINUTE_MS);
  await ben.app.write(anna.orvelId, "from Ben", undefined, "his");
  await read(anna, ben, 2);
  await anna.app.write(ben.orvelId, "my secret", undefined, "hers");
  await read(ben, anna, 3);
  await Promise.all([anna, ben].map(hasSentAll));
  return [anna, ben];
}

async function startNewPhone(
  lost: Phone,
  backup: Awaited<ReturnType<Phone["app"]["backUp"]>>,
  clockAheadMs = 0,
) {
  await lost.stop();
  const phone = await startPhone({ relays: lost.relays, clockAheadMs });
  phone.orvelId = await phone.app.restore(backup);
  await phone.isOnline();
  return phone;
}

interface Deletion {
  what: string;
  by(anna: Phone, ben: Phone): Promise<unknown>;
  /** What is left of the texts: on her phone, and on his. */
  hers: string[];
  his: string[];
}

const ALL = ["long ago", "from Ben", "my secret"];
const WITHOUT_SECRET = ["long ago", "from Ben", ""];
const forEveryone = ({ app }: Phone, ben: Phone) => app.sendDeleteForEveryone(ben.orvelId, "hers");

const FOR_HERSELF: Deletion[] = [
  {
    what: "a text",
    by: ({ app }, ben) => app.messages.softDelete(ben.orvelId, "his"),
    hers: ["long ago", "", "my secret"],
    his: ALL,
  },
  {
    what: "the messages of the chat",
    by: ({ app }, ben) => app.messages.clearChat(ben.orvelId),
    hers: [],
    his: ALL,
  },
];
const FOR_EVERYONE: Deletion[] = [
  { what: "a text for everyone", by: forEveryone, hers: WITHOUT_SECRET, his: WITHOUT_SECRET },
  {
    what: "a text for everyone, and the chat",
    by: async (anna, ben) => {
      await forEveryone(anna, ben);
      await anna.app.deleteChat(ben.orvelId);
    },
    hers: [],
    his: WITHOUT_SECRET,
  },
  {
    what: "a text for everyone, and the contact",
    by: async (anna, ben) => {
      await forEveryone(anna, ben);
      await anna.app.contacts.removeContact(ben.orvelId);
    },
    hers: [],
    his: WITHOUT_SECRET,
  },
];

/** Gives the phones that the two have in the end. */
type Course = (friends: Friends, deletion: Deletion) => Promise<Friends>;

const withoutNetwork: Course = async ([anna, ben], { by }) => {
  await anna.cut();
  await until(async () => !(await anna.app.client.isConnected()));
  await by(anna, ben);
  await anna.restart();
  await anna.restore();
  return [anna, ben];
};

const beforeHerNewPhone =
  (clockAheadMs = 0): Course =>
  async ([anna, ben], { by }) => {
    await anna.cut(); // nothing leaves from the old one any more
    await until(async () => !(await anna.app.client.isConnected()));
    await by(anna, ben);
    return [await startNewPhone(anna, await anna.app.backUp(), clockAheadMs), ben];
  };

/** He has read that it was deleted, and she knows that. */
const beforeHisOldBackup: Course = async ([anna, ben], { by }) => {
  const backup = await ben.app.backUp();
  await by(anna, ben);
  await hasSentAll(anna);
  await until(async () => !(await ben.app.texts(anna.orvelId)).includes("my secret"));
  await ben.app.write(anna.orvelId, "sorry");
  await until(async () => (await anna.app.texts(ben.orvelId)).includes("sorry"));
  return [anna, await startNewPhone(ben, backup)];
};

const afterLostSession: Course = async ([anna, ben], { by }) => {
  await ben.app.db.deleteAllSessions(anna.orvelId);
  await by(anna, ben);
  return [anna, ben];
};

const COURSES: [string, Course, Deletion[]][] = [
  ["without a network", withoutNetwork, FOR_EVERYONE],
  ["just before she has a new phone", beforeHerNewPhone(), [...FOR_HERSELF, ...FOR_EVERYONE]],
  ["before a new phone whose clock is behind", beforeHerNewPhone(-HOUR_MS), FOR_HERSELF.slice(1)],
  ["before he goes back to an older backup", beforeHisOldBackup, FOR_EVERYONE],
  ["though he couldn't read that", afterLostSession, FOR_EVERYONE.slice(0, 1)],
];
const CASES = COURSES.flatMap(([when, run, deletions]) =>
  deletions.map((deletion) => [when, deletion.what, run, deletion] as const),
);

test.each(CASES)(
  "what was deleted %s stays so on both phones: %s",
  async (_, __, run, deletion) => {
    const relays = await startRelays();
    const [anna, ben] = await run(await startFriends(relays), deletion);
    await anna.scan(ben); // where she had removed him, he doesn't know her new phone
    await passUntil(relays, async () => {
      expect((await ben.app.texts(anna.orvelId)).slice(0, ALL.length)).toEqual(deletion.his);
      return true;
    });
    await ben.app.write(anna.orvelId, "later").catch(() => {});
    const read = () => anna.app.texts(ben.orvelId);
    await passUntil(relays, async () => (await read()).includes("later"));
    const isOld = (text: string) => !["later", "sorry"].includes(text);
    expect((await read()).filter(isOld)).toEqual(deletion.hers);
  },
);

test("a text that comes while its chat is being deleted brings that back", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startFriends(relays);
  const uri = `${await ben.app.files.documentDirectory()}picked/a.jpg`;
  await ben.app.files.writeBytes(uri, randomBytes(50_000));
  await ben.app.sendFiles(anna.orvelId, [{ uri, type: "image/jpeg" }]);
  const folder = `${await anna.app.files.documentDirectory()}media/`;
  await until(async () => (await anna.app.files.list(folder)).length > 0);

  await anna.app.setFault("files.remove", "hang");
  const deleting = anna.app.deleteChat(ben.orvelId);
  await ben.app.write(anna.orvelId, "are you there?");
  await deleting;
  await until(async () => (await anna.app.texts(ben.orvelId)).includes("are you there?"));
  await until(async () => !(await anna.app.contacts.get(ben.orvelId))?.hidden);
});
