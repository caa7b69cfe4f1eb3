import { setTimeout as pause } from "node:timers/promises";
import { expect, test } from "vitest";
import { fromB64, toB64 } from "@/utils/encoding";
import type { Relay } from "../../relay/relay";
import { pictureOf } from "../pictureOf";
import { type Phone, startPhone } from "./phone";
import { randomFrom } from "./randomFrom";
import { type Relays, startRelays } from "./relays";
import { until } from "./until";

/**
 * Those who may change a group do so, also two at once, while phones are off, restart, lose what they
 * send, and get their mail late and twice. One of them is on another relay, where it can't reach all
 * the others. Every fourth group is a large one; in half of them somebody changes the group without
 * knowing whether the owner still allows it.
 * GROUP_SEED=<seed> repeats a run, GROUP_RUNS=<number> makes so many, GROUP_STEPS=<number> makes them
 * longer.
 */

const { GROUP_SEED, GROUP_RUNS = "2", GROUP_STEPS = "40" } = process.env;
const firstSeed = Number(GROUP_SEED ?? Math.floor(Math.random() * 1e9));
const seeds = Array.from({ length: Number(GROUP_RUNS) }, (_, i) => firstSeed + i);

const NAMES = ["Owner", "Admin", "Second admin", "Moderator", "Ben"] as const;
const MEMBERS = ["Carla", "Dora", "Emil"] as const;
/** They are in the group at one time, and out of it at another. */
const GUESTS = ["Frida", "Gus"] as const;
const MORE_MEMBERS = 56;
const SEND_EVENTS = ["envelope:mb", "envelope", "envelope:v2"] as const;
const ICONS = ["\u{1F525}", "\u{1F451}"];
const ALPHABET = "0123456789ABCDEFGHJKMNPQRSTVWXYZ";

/** Somebody whom no relay knows: only the lists tell of them. */
function ghost(number: number): string {
  const letter = ALPHABET[number % ALPHABET.length] ?? "0";
  return `GH${ALPHABET[Math.floor(number / ALPHABET.length)]}-000${letter}-0000`;
}

async function startGroup(relays: Relays, ghosts: readonly string[]) {
  const homes: Record<string, Relay> = { "Second admin": relays.selfHosted };
  const phones = await Promise.all(
    [...NAMES, ...MEMBERS, ...GUESTS].map((name) =>
      startPhone({ relays, name, home: homes[name] }),
    ),
  );
  const [owner, admin, second, moderator, ben, ...others] = phones as [
    ...[Phone, Phone, Phone, Phone, Phone],
    ...Phone[],
  ];
  const rest = [admin, second, moderator, ben, ...others];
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
  return { phones, groupId, signers: [owner, admin, second, moderator] as const, ben };
}

/** What must be the same on all phones. Null where the group is gone, or its user out of it. */
async function stateOf({ app }: Phone, groupId: string) {
  const group = await app.db.getGroup(groupId);
  if (!group || group.removed) return null;
  const { name, members, admins = [], moderators = [], permissions, avatarImage = "" } = group;
  const isFile = avatarImage.startsWith("file:");
  return {
    name,
    members: members.toSorted(),
    roles: [admins.toSorted(), moderators.toSorted(), permissions],
    picture: isFile ? toB64(await app.files.readBytes(avatarImage)) : avatarImage,
  };
}

test.each(seeds)(
  "all phones end with the same group (seed %i)",
  async (seed) => {
    const relays = await startRelays();
    const random = randomFrom(seed);
    const ghosts = Array.from({ length: seed % 4 === 1 ? MORE_MEMBERS : 0 }, (_, i) => ghost(i));
    const { phones, groupId, signers, ben } = await startGroup(relays, ghosts);
    const [owner, , , moderator] = signers;
    const guests = phones.slice(-GUESTS.length);
    const hasDoubts = seed % 4 >= 2;
    const story: string[] = [];
    const added: string[] = [];
    const removed = new Set<string>();
    let names = 0;
    const pick = <T>(list: readonly T[]): T => list[Math.floor(random() * list.length)] as T;
    const membersAt = async ({ app }: Phone) => (await app.db.getGroup(groupId))?.members ?? [];

    async function add({ app }: Phone): Promise<void> {
      const id = ghost(100 + added.length);
      added.push(id);
      await app.groups.addMember(groupId, id);
    }

    async function remove(phone: Phone): Promise<void> {
      const members = await membersAt(phone);
      const id = pick(added.filter((one) => members.includes(one)));
      if (!id || phone === moderator) return; // who may not
      removed.add(id);
      await phone.app.groups.removeMember(groupId, id);
    }

    async function changePicture({ app }: Phone): Promise<void> {
      if (random() < 0.3) return app.groups.updateGroupAvatar(groupId, pick([...ICONS, null]));
      const uri = `${await app.files.documentDirectory()}picked.png`;
      const picture = pictureOf(10 + Math.floor(random() * 100), 10);
      await app.files.writeBytes(uri, fromB64(picture.slice(picture.indexOf(",") + 1)));
      await app.groups.updateGroupAvatar(groupId, uri);
    }

    /** By somebody who may have lost the right to it without knowing. */
    async function moveGuest(phone: Phone): Promise<void> {
      const { orvelId } = pick(guests);
      const { addMember, removeMember } = phone.app.groups;
      const isIn = (await membersAt(phone)).includes(orvelId);
      await (isIn ? removeMember : addMember)(groupId, orvelId);
    }

    const changeRole = () =>
      owner.app.groups.setMemberRole(groupId, ben.orvelId, pick(["admin", "mod", "member"]));

    type Step = [weight: number, name: string, run: (phone: Phone) => unknown];
    const changes: Step[] = [
      [4, "adds", add],
      [3, "removes", remove],
      [3, "renames", ({ app }) => app.groups.renameGroup(groupId, `Name ${++names % 7}`)],
      [3, "changes the picture", changePicture],
      [3, "moves a guest", moveGuest],
    ];
    const doubtful: Step[] = [
      [2, "lets Ben move a guest", () => moveGuest(ben)],
      [2, "lets Ben rename", () => ben.app.groups.renameGroup(groupId, `Ben's ${++names}`)],
      [1, "lets Ben change the picture", () => changePicture(ben)],
      [1, "lets Ben go offline", () => ben.cut()],
      [4, "changes Ben's role", changeRole],
    ];
    const others: Step[] = [
      [2, "lets a guest leave", () => pick(guests).app.groups.leaveGroup(groupId)],
      [3, "writes", ({ app }) => app.writeToGroup(groupId, "Hello")],
      [3, "is cut off", (phone) => phone.cut()],
      [4, "is back", (phone) => phone.restore()],
      [2, "restarts", (phone) => phone.restart()],
      [2, "is killed", (phone) => phone.kill().then(() => phone.start())],
      [2, "gets mail twice", () => relays.official.deliverTwice()],
      [2, "loses a message", () => relays.official.spoil(pick(SEND_EVENTS), { dropped: true })],
      [2, "loses an answer", () => relays.official.spoil(pick(SEND_EVENTS), { lost: true })],
      [1, "loses the connection", () => relays.official.dropConnections()],
      [2, "waits 20 s", () => relays.jump(20_000)],
    ];
    const weigh = (steps: Step[]) =>
      steps.flatMap(([weight, ...step]) => Array<typeof step>(weight).fill(step));
    const [change, any] = [
      weigh(changes),
      weigh([...changes, ...others, ...(hasDoubts ? doubtful : [])]),
    ];

    try {
      for (let i = 0; i < Number(GROUP_STEPS); i++) {
        const [phone, another] = [pick(signers), pick(signers)];
        const isAtOnce = phone !== another && random() < 0.2;
        const steps = isAtOnce ? [pick(change), pick(change)] : [pick(any)];
        const runs = steps.map(([name, run], at) => {
          const who = at === 0 ? phone : another;
          story.push(`${at === 0 ? "" : "  and at once "}${NAMES[phones.indexOf(who)]} ${name}`);
          return run(who);
        });
        await Promise.all(runs);
      }
      for (const phone of phones) await phone.restore();
      await relays.jump(11 * 60_000);
      await Promise.all(phones.map((phone) => phone.restart()));
      await until(async () => {
        await pause(200); // the phones are busy
        const group = await stateOf(owner, groupId);
        for (const phone of phones) {
          const isIn = group?.members.includes(phone.orvelId);
          expect(await stateOf(phone, groupId)).toEqual(isIn ? group : null);
        }
        // Where the owner has to undo something, an admin's removal can go with it.
        for (const id of hasDoubts ? [] : added) {
          expect([id, group?.members.includes(id)]).toEqual([id, !removed.has(id)]);
        }
        return true;
      }, 100_000);
    } catch (error) {
      console.log(`GROUP_SEED=${seed} GROUP_STEPS=${GROUP_STEPS}\n${story.join("\n")}`);
      const groups = await Promise.all(phones.map(({ app }) => app.db.getGroup(groupId)));
      const { people: known = {} } = groups[0]?.counts ?? {};
      for (const [at, group] of groups.entries()) {
        const { removed, name, govVersion, avatarImage, counts } = group ?? {};
        const { people = {}, ...info } = counts ?? {};
        const telling = Object.entries(people).filter(
          ([id, count]) => !ghosts.includes(id) && (at === 0 || count !== known[id]),
        );
        const facts = { removed, name, govVersion, avatarImage, info, telling };
        console.log(phones[at]?.orvelId, JSON.stringify(facts));
      }
      throw error;
    }
  },
  300_000,
);
