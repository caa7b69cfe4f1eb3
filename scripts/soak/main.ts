import { writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { inLanes } from "@/utils/inLanes";
import { bundleForThread } from "../../test/bundle";
import { Ledger } from "../../test/phones/ledger";
import { Mallory } from "../../test/phones/mallory";
import { untilWoken } from "../../test/phones/owner";
import { randomFrom } from "../../test/phones/randomFrom";
import { type Relays, startRelays } from "../../test/phones/relays";
import { endStarted, throwCrash } from "../../test/phones/started";
import { until } from "../../test/phones/until";
import { Person, type World } from "./person";
import { letTimePass, spoil } from "./weather";

/**
 * Twenty people on three relays write to each other for two months, which pass in minutes. Their storage
 * is slow, clocks are wrong by minutes and hours, phones die, are lost and stay off for weeks, relays
 * refuse, forget, lie and hang, and somebody passes on what isn't for others. In the end every text must be where it belongs (see `ledger.ts`), and wake who sleeps.
 *
 * SOAK_PEOPLE=<number> makes them fewer, SOAK_ONLY="sleep,new phone" lets nothing else happen to those
 * who write.
 */

const MINUTE_MS = 60_000;
const { SOAK_PEOPLE = "20", SOAK_ONLY } = process.env;
const PEOPLE = Number(SOAK_PEOPLE);
/** Who knows whom, by the distance between two numbers. */
const DISTANCES = [1, 3, 7];
/** Between two people who have a group with friends, or a profile that they leave. */
const GROUP_DISTANCE = 4;
const CLOCKS_AHEAD_MS = [0, 2 * MINUTE_MS, -2 * MINUTE_MS];
const STARTED_AT_ONCE = 4;
/** Of the phones' time, until each text is where it belongs. */
const MENDING_MS = 5 * MINUTE_MS;
/** Of real time, for each half minute of it. */
const STEP_MS = 15_000;
/** With the weeks in between and the last night, less than the two months for which texts are repeated. */
const DAYS = [1, 2, 1, 1, 2, 1];
const LAST_NIGHT_DAYS = 6;
const DAY_MS = 24 * 60 * MINUTE_MS;
/** Fewer than other tests need: these phones are many. */
const PING_MS = 2000;

const isChosen = (name: string): boolean =>
  !SOAK_ONLY || SOAK_ONLY.split(",").some((part) => name.includes(part));

async function startPeople(world: World, seed: number): Promise<Person[]> {
  const { relays } = world;
  const homes = [relays.official, relays.selfHosted, await relays.startAnother()];
  const numbers = Array.from({ length: PEOPLE }, (_, i) => i);
  const people: Person[] = [];
  await inLanes(numbers, STARTED_AT_ONCE, async (i) => {
    const clockAheadMs = CLOCKS_AHEAD_MS[Math.floor(i / homes.length) % CLOCKS_AHEAD_MS.length];
    const home = homes[i % homes.length] ?? relays.official;
    people[i] = await Person.start(`P${i}`, world, home, { clockAheadMs }, randomFrom(seed + i));
  });
  const friendsOf = (i: number) =>
    DISTANCES.map((distance) => people[(i + distance) % PEOPLE] as Person);
  for (const [i, person] of people.entries()) {
    for (const friend of friendsOf(i)) person.meet(friend);
  }
  await inLanes(people, STARTED_AT_ONCE, (person) => person.open());
  for (const [i, person] of people.entries()) {
    if (i % GROUP_DISTANCE !== 0) continue;
    const [friend, ...others] = friendsOf(i);
    if (!friend) continue;
    await makeGroup(person, [friend, ...others]);
    await person.leaveProfile(friend);
  }
  await inLanes(people, STARTED_AT_ONCE, async (person) => {
    await person.backUp();
    await person.copyStorage();
  });
  return people;
}

/** Its members know the one who makes it, and not always each other. */
async function makeGroup(owner: Person, others: readonly Person[]): Promise<void> {
  const ids = others.map(({ phone }) => phone.orvelId);
  const id = await owner.phone.app.makeGroup(`Friends of ${owner.name}`, ids);
  const members = [owner, ...others];
  for (const member of members) {
    await until(() => member.phone.app.db.getGroup(id));
    member.groups.push({ id, members });
  }
}

/** The network works again, time passes, and all write once more. Gives what is still wrong then. */
async function settle({ relays, ledger }: World, people: readonly Person[]): Promise<string[]> {
  await Promise.all(people.map((person) => person.comeToRest()));
  await relays.jump(11 * MINUTE_MS);
  await Promise.all(people.map((person) => person.restart("restart")));
  await Promise.all(people.map((person) => person.writeToAll()));
  let faults: string[] = [];
  for (let passedMs = 0; passedMs <= MENDING_MS; passedMs += MINUTE_MS / 2) {
    await Promise.all(people.map(({ phone }) => ledger.retryFailed(phone)));
    for (const end = Date.now() + STEP_MS; Date.now() < end; await pause(1000)) {
      faults = await ledger.faults();
      if (faults.length === 0) return [];
    }
    await relays.jump(MINUTE_MS / 2);
  }
  return faults;
}

/** Every other one closes the app for days, and gets a text. Gives whom it hasn't woken. */
async function sleepOnce(relays: Relays, people: readonly Person[]): Promise<string[]> {
  const pairs = people.flatMap((person, i) => {
    const friend = people[i + 1];
    return i % 2 === 0 && friend ? [{ person, friend }] : [];
  });
  const ready = await Promise.all(pairs.map(({ person, friend }) => person.close(friend)));
  await relays.jump(LAST_NIGHT_DAYS * DAY_MS);
  for (const relay of relays.all) {
    relay.spoil("mailbox:auth:response", { delayMs: 700, times: PEOPLE, every: 2 });
  }
  const writing = pairs.map(({ person, friend }) => friend.writeToFriend(person));
  const sleepers = pairs.map(({ person }) => person);
  const asleep = await untilWoken(relays, sleepers);
  await Promise.all([...writing, ...sleepers.map((person) => person.open())]);
  return pairs.flatMap(({ person, friend }, i) => {
    if (!ready[i]) return [`${friend.name} doesn't know how to wake ${person.name}`];
    return asleep.includes(person) ? [`${friend.name}'s text hasn't woken ${person.name}`] : [];
  });
}

/** Gives the faults, and everybody's story. */
async function soak(minutes: number, seed: number): Promise<[string[], string]> {
  const takesIdsOnce = seed % 2 === 1;
  const relays = await startRelays({ pingIntervalMs: PING_MS, keepLog: false, takesIdsOnce });
  const ledger = new Ledger(relays);
  const world: World = { relays, ledger, isChosen, mallory: new Mallory(relays), weeks: null };
  const people = await startPeople(world, seed);
  console.log(`${people.length} phones are up`);
  const lengthMs = minutes * MINUTE_MS;
  const end = Date.now() + lengthMs;
  const isOver = () => Date.now() > end;
  const report = setInterval(() => {
    console.log(`${Math.round((end - Date.now()) / MINUTE_MS)} min left, ${ledger.size} texts`);
  }, MINUTE_MS);
  await Promise.all([
    ...people.map((person) => person.live(isOver)),
    spoil(relays, randomFrom(seed - 1), isOver),
    letTimePass(relays, DAYS, lengthMs, randomFrom(seed - 2), (weeks) => {
      world.weeks = weeks;
    }),
  ]);
  clearInterval(report);
  console.log("Settling …");
  const left = await settle(world, people);
  const asleep = await sleepOnce(relays, people);
  const closed: string[] = [];
  for (const person of people) closed.push(...(await person.faultsOfClosedProfile()));
  throwCrash();
  for (const person of people) await person.noteUnreachable();
  const story = people.map((person) => person.story.join("\n")).join("\n\n");
  const onTheWay = people.flatMap((person) => person.faults);
  return [[...onTheWay, ...left, ...asleep, ...closed], story];
}

/** False when something went wrong. */
export async function main([minutes = "10", seed]: string[]): Promise<boolean> {
  const chosen = Number(seed ?? Math.floor(Math.random() * 1e9));
  console.log(`npm run soak ${minutes} ${chosen}`);
  const phones = await bundleForThread("test/phones/inside.ts");
  const heavy = await bundleForThread("src/platform/heavy/worker.node.ts");
  Object.assign(process.env, { PHONE_BUNDLE: phones.file, HEAVY_BUNDLE: heavy.file });
  try {
    const [faults, story] = await soak(Number(minutes), chosen);
    if (faults.length === 0) {
      console.log("Every text is there once, in the order of writing.");
      return true;
    }
    const file = join(tmpdir(), `soak-${chosen}.txt`);
    writeFileSync(file, story);
    console.log(`${faults.join("\n")}\n\nWhat everybody did stands in ${file}`);
  } catch (error) {
    console.error(error);
  } finally {
    await endStarted().catch(() => {});
    for (const { remove } of [phones, heavy]) remove();
  }
  return false;
}
