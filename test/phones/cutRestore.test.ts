import { readFileSync } from "node:fs";
import { join } from "node:path";
import { beforeAll, expect, test } from "vitest";
import type { BackupEnvelope } from "@/crypto/backup";
import { type Phone, startPhone } from "./phone";
import { randomFrom } from "./randomFrom";
import { until } from "./until";

/**
 * Whoever comes after a restore that was cut off gets nothing of the person whose it was, and tells
 * nobody of them. Each run has other moments; RESTORE_SEED=<seed> repeats one.
 */

const seed = Number(process.env.RESTORE_SEED ?? Math.floor(Math.random() * 1e9));
const random = randomFrom(seed);

const NUMBERS = Array.from({ length: 30 }, (_, n) => n);

interface Owner {
  orvelId: string;
  name: string;
  friendId: string;
  groupId: string;
  /** Of a relay of their own. */
  onion: string;
  backup: BackupEnvelope;
}

let anna: Owner;
let carl: Owner;

async function makeOwner(name: string): Promise<Owner> {
  const friend = await startPhone({ name: `${name}'s friend` });
  const phone = await startPhone({ name });
  const friendId = friend.orvelId;
  await phone.scan(friend);
  const message = { chatId: friendId, direction: "out", createdAt: 1 } as const;
  for (const n of NUMBERS) {
    await phone.app.messages.append({ ...message, id: `${name}-${n}`, body: `${name} ${n}` });
  }
  const members = [phone.orvelId, friendId];
  const { id: groupId } = await phone.app.groups.createGroup(`${name}'s group`, members, "#05b875");
  await phone.app.identity.updateStatus(`${name} is here`);
  await phone.app.preferences.set("notifKeywords", [`${name}'s word`]);
  await phone.app.preferences.set("mutedChats", [friendId]);
  const onion = `${name.charAt(0).toLowerCase().repeat(56)}.onion`;
  await phone.app.homeRelay.setHomeRelay({ relay: { onion }, since: 1, previous: null });
  const backup = await phone.app.backUp();
  await Promise.all([phone.stop(), friend.stop()]);
  return { orvelId: phone.orvelId, name, friendId, groupId, onion, backup };
}

beforeAll(async () => {
  [anna, carl] = await Promise.all([makeOwner("Anna"), makeOwner("Carl")]);
});

/** Of everybody that the phone knows or is, in its key store too. */
async function traces({ app, folder }: Phone): Promise<string> {
  const shown: unknown[] = [
    await app.identity.displayName(),
    await app.identity.profileStatus(),
    await app.db.loadContacts(),
    await app.db.loadGroups(),
    await app.db.loadChatPreviews(),
    await app.db.loadOutboxJobs(),
    await app.db.loadUnfinishedRestore(),
  ];
  for (const { friendId } of [anna, carl]) shown.push(await app.texts(friendId));
  return JSON.stringify(shown) + readFileSync(join(folder, "secure-store.json"), "utf8");
}

async function hasNothingOf(owner: Owner, phone: Phone): Promise<void> {
  const found = await traces(phone);
  const { orvelId, name, friendId, groupId, onion } = owner;
  for (const trace of [orvelId, name, friendId, groupId, onion]) expect(found).not.toContain(trace);
}

async function isWhole({ app }: Phone, owner: Owner): Promise<void> {
  const { name, friendId, groupId, onion } = owner;
  expect(await app.identity.displayName()).toBe(name);
  expect(await app.identity.profileStatus()).toBe(`${name} is here`);
  expect(await app.homeRelay.getHomeRelay()).toEqual({ onion });
  expect(await app.preferences.notifKeywords()).toEqual([`${name}'s word`]);
  expect(await app.preferences.mutedChats()).toContain(friendId);
  expect((await app.db.loadContacts()).map(({ orvelId }) => orvelId)).toContain(friendId);
  expect((await app.db.loadGroups()).map(({ id }) => id)).toContain(groupId);
  expect(await app.texts(friendId)).toEqual(NUMBERS.map((n) => `${name} ${n}`));
}

async function dieInRestore(phone: Phone, after: number, mayReplace = false): Promise<void> {
  await phone.app.dieAfter(after);
  await expect(phone.app.restore(anna.backup, { mayReplace })).rejects.toThrow();
  await phone.kill();
  await phone.start();
  await until(() => phone.app.preferences.hydrated());
}

/** Spread over the writes of a whole restore. */
async function momentsOf(phone: Phone, count: number, mayReplace = false): Promise<number[]> {
  const before = await phone.app.countWrites();
  await phone.app.restore(anna.backup, { mayReplace });
  const writes = (await phone.app.countWrites()) - before;
  const moment = (n: number) => Math.floor((writes * (n + random())) / (count + 1));
  return Array.from({ length: count }, (_, n) => moment(n));
}

const NEXT = [
  async (phone: Phone) => {
    await phone.generate("Dora");
    await hasNothingOf(anna, phone);
  },
  async (phone: Phone) => {
    await phone.app.restore(carl.backup);
    await isWhole(phone, carl);
    await hasNothingOf(anna, phone);
  },
  async (phone: Phone) => {
    await phone.app.restore(anna.backup);
    await isWhole(phone, anna);
  },
];

test(`on a new phone, a restore that is killed is whole or has left nothing: ${seed}`, async () => {
  let cut = 0;
  for (const moment of await momentsOf(await startPhone(), 20)) {
    const phone = await startPhone();
    await dieInRestore(phone, moment);
    if (await phone.app.identity.identity()) await isWhole(phone, anna);
    else await NEXT[cut++ % NEXT.length]?.(phone);
    await phone.kill();
  }
  expect(cut).toBeGreaterThan(NEXT.length);
  expect(cut).toBeLessThan(20);
});

test("in the place of another identity, it has taken that place or changed nothing", async () => {
  const startCarl = async () => {
    const phone = await startPhone();
    await phone.app.restore(carl.backup);
    return phone;
  };
  const names = new Set<string>();
  for (const moment of await momentsOf(await startCarl(), 12, true)) {
    const phone = await startCarl();
    await dieInRestore(phone, moment, true);
    const name = await phone.app.identity.displayName();
    names.add(name);
    if (name === anna.name) await isWhole(phone, anna);
    else {
      await isWhole(phone, carl);
      await hasNothingOf(anna, phone);
    }
    await phone.kill();
  }
  expect(names).toEqual(new Set([anna.name, carl.name]));
});

test("on a full disk, a restore fails without a trace", async () => {
  const phone = await startPhone();
  await phone.app.fillDiskAfter((await momentsOf(await startPhone(), 4))[1] ?? 0);
  await expect(phone.app.restore(anna.backup)).rejects.toThrow("disk");
  await phone.app.fillDiskAfter(null);
  await phone.generate("Dora");
  await hasNothingOf(anna, phone);
});
