import { setTimeout as pause } from "node:timers/promises";
import { expect, test } from "vitest";
import { type Phone, startPhones } from "./phone";
import { randomFrom } from "./randomFrom";
import { type Relays, startRelays } from "./relays";
import { until } from "./until";

/**
 * Five members of a group press its call button, join, leave, die, lose the network for up to 90 s,
 * block and remove each other. In the end all who are in a call are in the same one.
 * CALL_SEED=<seed> repeats a run, CALL_RUNS=<number> makes so many, CALL_STEPS=<number> makes them
 * longer.
 */

const { CALL_SEED, CALL_RUNS = "2", CALL_STEPS = "25" } = process.env;
const firstSeed = Number(CALL_SEED ?? Math.floor(Math.random() * 1e9));
const seeds = Array.from({ length: Number(CALL_RUNS) }, (_, i) => firstSeed + i);

const NAMES = ["Anna", "Ben", "Carla", "Dora", "Emil"] as const;
const TICK_MS = 5_000;
const CUT_LIMIT_MS = 90_000;
const SETTLED_AFTER_MS = 90_000;

/** Anna's, in which Ben is an admin, and everybody may call. */
async function startGroup(relays: Relays) {
  const phones = await startPhones(relays, ...NAMES);
  const [anna, ...others] = phones as [Phone, ...Phone[]];
  for (const phone of others) await anna.scan(phone);
  const ids = others.map(({ orvelId }) => orvelId);
  const groupId = await anna.app.makeGroup("Friends", ids);
  await anna.app.groups.setMemberRole(groupId, ids[0] ?? "", "admin");
  await anna.app.groups.setGroupPermission(groupId, { whoCanCall: "everyone" });
  for (const { app } of others) {
    await until(async () => {
      const group = await app.db.getGroup(groupId);
      return group?.admins?.length === 1 && group.permissions?.whoCanCall === "everyone";
    });
    await app.meetMembers(groupId);
  }
  return { phones, groupId };
}

test.each(seeds)(
  "all who are in a call of the group end in the same one (seed %i)",
  async (seed) => {
    const relays = await startRelays();
    const random = randomFrom(seed);
    const pick = <T>(list: readonly T[]): T => list[Math.floor(random() * list.length)] as T;
    const { phones, groupId } = await startGroup(relays);
    const nameOf = (phone: Phone) => NAMES[phones.indexOf(phone)] ?? "";
    const story: string[] = [];
    const blocked = new Set<string>();
    const removed = new Set<Phone>();
    const dead = new Set<Phone>();
    /** Until when. */
    const cut = new Map<Phone, number>();
    let now = 0;

    /** Both ends of a connection notice after a while that the other one is gone. */
    let halfOpen = new Set<string>();
    const closeHalfOpen = async () => {
      const alive = phones.filter((phone) => !dead.has(phone));
      const heard = new Set<string>();
      for (const { app, orvelId } of alive) {
        for (const other of await app.heardInGroupCall()) heard.add(`${orvelId} ${other}`);
      }
      const before = halfOpen;
      halfOpen = new Set();
      for (const pair of heard) {
        const [one, other = ""] = pair.split(" ");
        if (heard.has(`${other} ${one}`)) continue;
        if (!before.has(pair)) halfOpen.add(pair);
        else await alive.find(({ orvelId }) => orvelId === one)?.app.loseSightOf(other);
      }
    };
    const restore = async (phone: Phone) => {
      cut.delete(phone);
      await phone.restore();
      if (!dead.has(phone)) await phone.isOnline();
    };
    const pass = async (ms: number) => {
      for (let left = ms; left > 0; left -= TICK_MS) {
        now += TICK_MS;
        await relays.jump(TICK_MS);
        for (const [phone, end] of [...cut]) if (end <= now) await restore(phone);
        await pause(100); // what was sent arrives
        await closeHalfOpen();
      }
    };
    /** Anna or Ben removes Dora or Emil. */
    const remove = async (phone: Phone) => {
      const other = pick(phones.slice(3));
      if (phones.indexOf(phone) > 1 || removed.has(other)) return;
      removed.add(other);
      await phone.app.groups.removeMember(groupId, other.orvelId);
    };
    const block = async ({ app, orvelId }: Phone, other: Phone) => {
      const pair = `${orvelId} ${other.orvelId}`;
      await app.contacts.setBlocked(other.orvelId, !blocked.has(pair));
      if (!blocked.delete(pair)) blocked.add(pair);
    };

    type Step = [weight: number, name: string, run: (phone: Phone, other: Phone) => unknown];
    const weighed: Step[] = [
      [5, "presses the call button", ({ app }) => app.startGroupCall(groupId)],
      [3, "joins", ({ app }) => app.joinGroupCall(groupId)],
      [2, "leaves", ({ app }) => app.hangupGroupCall()],
      [
        2,
        "dies",
        async (phone) => {
          await phone.kill();
          dead.add(phone);
        },
      ],
      [
        3,
        "loses the network",
        async (phone) => {
          cut.set(phone, now + random() * CUT_LIMIT_MS);
          await phone.cut();
          await phone.app.breakConnections();
        },
      ],
      [1, "blocks or unblocks", block],
      [1, "removes somebody", remove],
    ];
    const steps = weighed.flatMap(([weight, ...step]) => Array<typeof step>(weight).fill(step));
    const startAgain = async (phone: Phone) => {
      await phone.start();
      dead.delete(phone);
      if (!cut.has(phone)) await phone.isOnline();
    };

    const look = async ({ app }: Phone) => ({
      status: await app.groupCall.status(),
      callId: await app.groupCall.callId(),
      listed: (await app.groupCall.participants()).map(({ orvelId }) => orvelId).sort(),
      heard: (await app.heardInGroupCall()).sort(),
      open: await app.openForCalls(),
    });

    try {
      for (let i = 0; i < Number(CALL_STEPS); i++) {
        const first = pick(phones);
        const second = pick(phones.filter((phone) => phone !== first));
        const atOnce = random() < 0.25 ? [first, second] : [first];
        const runs = atOnce.map(async (phone) => {
          const [name, run] = pick(steps);
          const other = pick(phones.filter((one) => one !== phone));
          if (dead.has(phone)) {
            story.push(`${now / 1000}s ${nameOf(phone)} starts again`);
            return startAgain(phone);
          }
          story.push(`${now / 1000}s ${nameOf(phone)} ${name} (${nameOf(other)})`);
          return run(phone, other);
        });
        await Promise.all(runs);
        await pass(pick([0, 0, 1, 2, 4, 6]) * TICK_MS);
      }
      for (const phone of dead) await startAgain(phone);
      for (const phone of cut.keys()) await restore(phone);
      await pass(SETTLED_AFTER_MS);
      await until(async () => {
        const seen = new Map<Phone, Awaited<ReturnType<typeof look>>>();
        for (const phone of phones) seen.set(phone, await look(phone));
        const inCall = phones.filter((phone) => seen.get(phone)?.status !== "idle");
        const know = (one: Phone, other: Phone) =>
          !blocked.has(`${one.orvelId} ${other.orvelId}`) &&
          !blocked.has(`${other.orvelId} ${one.orvelId}`);
        for (const phone of phones) {
          const { status, callId, listed, heard, open } = seen.get(phone) ?? {};
          const friends = inCall.filter((other) => other !== phone && know(phone, other));
          const strangers = phones.filter((other) => !know(phone, other));
          const isStranger = (id: string) => strangers.some(({ orvelId }) => orvelId === id);
          const ids = friends.map(({ orvelId }) => orvelId).sort();
          if (status === "idle") {
            expect([nameOf(phone), open]).toEqual([nameOf(phone), { tracks: 0, service: null }]);
            continue;
          }
          expect([nameOf(phone), removed.has(phone)]).toEqual([nameOf(phone), false]);
          expect([nameOf(phone), open?.tracks, status]).toEqual([nameOf(phone), 1, "in-call"]);
          expect([nameOf(phone), heard]).toEqual([nameOf(phone), ids]);
          expect(listed?.filter((id) => !isStranger(id))).toEqual(ids);
          for (const friend of friends) expect(seen.get(friend)?.callId).toBe(callId);
        }
        return true;
      }, 3_000);
    } catch (error) {
      console.log(`CALL_SEED=${seed} CALL_STEPS=${CALL_STEPS}\n${story.join("\n")}`);
      for (const phone of phones) {
        if (dead.has(phone)) continue;
        console.log(nameOf(phone), phone.orvelId, JSON.stringify(await look(phone)));
      }
      throw error;
    }
  },
  300_000,
);
