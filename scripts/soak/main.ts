import { writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { inLanes } from "@/utils/inLanes";
import type { Relay } from "../../relay/relay";
import { bundleForThread } from "../../test/bundle";
import { randomFrom } from "../../test/phones/randomFrom";
import { type Relays, startRelays } from "../../test/phones/relays";
import { endStarted, throwCrash } from "../../test/phones/started";
import { faultsIn } from "./histories";
import { Person } from "./person";
import { spoil } from "./weather";

/**
 * Twenty people on three relays write to each other. Their storage is slow, every other clock is two
 * minutes off, phones die, relays refuse, forget and hang. In the end every text must be there once,
 * and each person's in the order of writing.
 */

const MINUTE_MS = 60_000;
const PEOPLE = 20;
/** Who knows whom, by the distance between two numbers. */
const DISTANCES = [1, 3, 7];
const CLOCKS_AHEAD_MS = [0, 2 * MINUTE_MS, -2 * MINUTE_MS];
const STARTED_AT_ONCE = 4;
const SETTLING_MS = 3 * MINUTE_MS;
/** Fewer than other tests need: these phones are many. */
const PING_MS = 2000;

async function startPeople(relays: Relays, seed: number): Promise<[Person[], Relay[]]> {
  const homes = [relays.official, relays.selfHosted, await relays.startAnother()];
  const numbers = Array.from({ length: PEOPLE }, (_, i) => i);
  const people: Person[] = [];
  await inLanes(numbers, STARTED_AT_ONCE, async (i) => {
    const clockAheadMs = CLOCKS_AHEAD_MS[Math.floor(i / homes.length) % CLOCKS_AHEAD_MS.length];
    const home = homes[i % homes.length];
    people[i] = await Person.start(`P${i}`, { relays, home, clockAheadMs }, randomFrom(seed + i));
  });
  for (const [i, person] of people.entries()) {
    for (const distance of DISTANCES) {
      const friend = people[(i + distance) % PEOPLE];
      if (friend) await person.meet(friend);
    }
  }
  return [people, homes];
}

/** The network works again, and time passes. Gives what is still wrong then. */
async function settle(relays: Relays, people: readonly Person[]): Promise<string[]> {
  await Promise.all(people.map((person) => person.comeToRest()));
  await relays.jump(11 * MINUTE_MS);
  await Promise.all(people.map((person) => person.restart("restart")));
  const end = Date.now() + SETTLING_MS;
  for (;;) {
    const faults = await faultsIn(people);
    if (faults.length === 0 || Date.now() > end) return faults;
    await pause(3000);
    await relays.jump(MINUTE_MS / 2);
  }
}

/** Gives the faults, and everybody's story. */
async function soak(minutes: number, seed: number): Promise<[string[], string]> {
  const relays = await startRelays({ pingIntervalMs: PING_MS, keepLog: false });
  const [people, homes] = await startPeople(relays, seed);
  console.log(`${people.length} phones are up`);
  const end = Date.now() + minutes * MINUTE_MS;
  const isOver = () => Date.now() > end;
  const report = setInterval(() => {
    const texts = people.reduce((sum, { texts }) => sum + texts, 0);
    console.log(`${Math.round((end - Date.now()) / MINUTE_MS)} min left, ${texts} texts`);
  }, MINUTE_MS);
  await Promise.all([
    ...people.map((person) => person.live(isOver)),
    spoil(homes, randomFrom(seed - 1), isOver),
  ]);
  clearInterval(report);
  console.log("Settling …");
  const left = await settle(relays, people);
  throwCrash();
  const story = people.map((person) => person.story.join("\n")).join("\n\n");
  return [[...people.flatMap((person) => person.faults), ...left], story];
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
