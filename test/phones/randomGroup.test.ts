import { expect, test } from "vitest";
import type { Relay } from "../../relay/relay";
import { type Phone, startPhone } from "./phone";
import { randomFrom } from "./randomFrom";
import { type Relays, startRelays } from "./relays";
import { until } from "./until";

/**
 * Those who may change a group do so while phones are off, restart, and get their mail late and twice.
 * One of them is on another relay, where it can't reach all the others.
 * GROUP_SEED=<seed> repeats a run, GROUP_STEPS=<number> makes it longer.
 */

const { GROUP_SEED, GROUP_STEPS = "40" } = process.env;
const firstSeed = Number(GROUP_SEED ?? Math.floor(Math.random() * 1e9));
const NAMES = ["Owner", "Admin", "Second admin", "Moderator", "Ben", "Carla"];
const ALPHABET = "0123456789ABCDEFGHJKMNPQRSTVWXYZ";

/** Somebody whom no relay knows: only the lists tell of them. */
function ghost(number: number): string {
  const letter = ALPHABET[number % ALPHABET.length] ?? "0";
  return `GH${ALPHABET[Math.floor(number / ALPHABET.length)]}-000${letter}-0000`;
}

async function startGroup(relays: Relays, ghosts: readonly string[]) {
  const homes: Record<string, Relay> = { "Second admin": relays.selfHosted };
  const phones = await Promise.all(
    NAMES.map((name) => startPhone({ relays, name, home: homes[name] })),
  );
  const [owner, admin, second, moderator, ...others] = phones as [Phone, Phone, Phone, Phone];
  const rest = [admin, second, moderator, ...others];
  for (const phone of rest) await owner.scan(phone);
  const members = [...rest.map(({ orvelId }) => orvelId), ...ghosts];
  const groupId = await owner.app.makeGroup("Friends", members);
  for (const { orvelId } of [admin, second]) {
    await owner.app.groups.setMemberRole(groupId, orvelId, "admin");
  }
  await owner.app.groups.setMemberRole(groupId, moderator.orvelId, "mod");
  for (const { app } of rest) {
    await until(async () => {
      const group = await app.db.getGroup(groupId);
      return group?.admins?.length === 2 && group.moderators?.length === 1;
    });
  }
  return { phones, groupId, signers: [owner, admin, second, moderator] as const };
}

test.each([
  [firstSeed, 0],
  [firstSeed + 1, 59],
])(
  "all phones end with the same group (seed %i, %i more members)",
  async (seed, more) => {
    const relays = await startRelays();
    const random = randomFrom(seed);
    const ghosts = Array.from({ length: more }, (_, i) => ghost(i));
    const { phones, groupId, signers } = await startGroup(relays, ghosts);
    const [owner] = signers;
    const story: string[] = [];
    const added: string[] = [];
    const removed = new Set<string>();
    let names = 0;
    const pick = <T>(list: readonly T[]): T => list[Math.floor(random() * list.length)] as T;

    const steps: [weight: number, name: string, run: (phone: Phone) => unknown][] = [
      [
        6,
        "adds",
        async ({ app }) => {
          const id = ghost(100 + added.length);
          added.push(id);
          await app.groups.addMember(groupId, id);
        },
      ],
      [
        4,
        "removes",
        async (phone) => {
          const members = (await phone.app.db.getGroup(groupId))?.members ?? [];
          const id = pick(added.filter((one) => members.includes(one)));
          if (!id || phone === signers[3]) return; // a moderator may not
          removed.add(id);
          await phone.app.groups.removeMember(groupId, id);
        },
      ],
      [3, "renames", ({ app }) => app.groups.renameGroup(groupId, `Name ${++names}`)],
      [3, "writes", ({ app }) => app.writeToGroup(groupId, "Hello")],
      [3, "is cut off", (phone) => phone.cut()],
      [4, "is back", (phone) => phone.restore()],
      [2, "restarts", (phone) => phone.restart()],
      [2, "is killed", (phone) => phone.kill().then(() => phone.start())],
      [2, "gets mail twice", () => relays.official.deliverTwice()],
      [2, "waits 20 s", () => relays.jump(20_000)],
    ];
    const weighted = steps.flatMap(([weight, ...step]) => Array<typeof step>(weight).fill(step));

    const stateOf = async ({ app }: Phone) => {
      const group = await app.db.getGroup(groupId);
      return { name: group?.name, members: [...(group?.members ?? [])].sort() };
    };
    try {
      for (let i = 0; i < Number(GROUP_STEPS); i++) {
        const [name, run] = pick(weighted);
        const phone = pick(signers);
        story.push(`${NAMES[phones.indexOf(phone)]} ${name}`);
        await run(phone);
      }
      for (const phone of phones) await phone.restore();
      await relays.jump(11 * 60_000);
      await Promise.all(phones.map((phone) => phone.restart()));
      await until(async () => {
        const states = await Promise.all(phones.map(stateOf));
        for (const state of states) expect(state).toEqual(states[0]);
        const { members } = await stateOf(owner);
        for (const id of added) expect([id, members.includes(id)]).toEqual([id, !removed.has(id)]);
        return true;
      }, 40_000);
    } catch (error) {
      console.log(`GROUP_SEED=${seed}\n${story.join("\n")}`);
      const states = await Promise.all(phones.map(({ app }) => app.db.getGroup(groupId)));
      console.log(JSON.stringify(states.map((one) => [one?.name, one?.counts])));
      throw error;
    }
  },
  300_000,
);
