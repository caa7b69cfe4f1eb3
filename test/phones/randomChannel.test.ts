import { setTimeout as pause } from "node:timers/promises";
import { expect, test } from "vitest";
import { type Phone, startPhone } from "./phone";
import { randomFrom } from "./randomFrom";
import { startRelays } from "./relays";
import { until } from "./until";

/**
 * An owner and six readers, of whom each knows only some, post in a channel, while phones die, restart
 * and lose the network, and the relay is put back to an earlier state. Eve's app is a modified one. In
 * the end everybody's feed must hold what somebody reads who joins then, as far as they know its authors,
 * and everybody can post.
 * CHANNEL_SEED=<seed> repeats a run, CHANNEL_RUNS=<number> makes so many, CHANNEL_STEPS=<number> makes
 * them longer.
 */

const { CHANNEL_SEED, CHANNEL_RUNS = "2", CHANNEL_STEPS = "60" } = process.env;
const firstSeed = Number(CHANNEL_SEED ?? Math.floor(Math.random() * 1e9));
const seeds = Array.from({ length: Number(CHANNEL_RUNS) }, (_, i) => firstSeed + i);

const NAMES = ["Olga", "Anna", "Ben", "Carla", "Dora", "Emil", "Eve"] as const;
const HOUR_MS = 3_600_000;
const MAX_PAUSE_MS = 60;
const MAX_ROW_BYTES = 64 << 10;
const MAX_ROWS = 500;
const MAX_RUBBISH_BYTES = 4 << 20;

interface Posted {
  author: Phone;
  text: string;
}

/** A phone's own contacts, without those who have only asked to be one. */
async function knownTo({ app, orvelId }: Phone): Promise<Set<string>> {
  const accepted = (await app.contacts.contacts()).filter(({ pending }) => !pending);
  return new Set([orvelId, ...accepted.map((one) => one.orvelId)]);
}

test.each(seeds)(
  "everybody reads the same channel (seed %i)",
  async (seed) => {
    const random = randomFrom(seed);
    const pick = <T>(list: readonly T[]): T => list[Math.floor(random() * list.length)] as T;
    const relays = await startRelays({ channelPagePosts: pick([200, 50]) });
    const { official } = relays;
    const phones = await Promise.all(
      NAMES.map((name) => startPhone({ relays, name, hasSlowStorage: name === "Ben" })),
    );
    const [olga, eve] = [phones[0], phones.at(-1)] as [Phone, Phone];
    const nameOf = (phone: Phone) => NAMES[phones.indexOf(phone)];
    for (const phone of phones) {
      for (const other of phones) if (other !== phone && random() < 0.5) await phone.scan(other);
    }
    const draft = { name: "News", description: "", channelType: "open" } as const;
    const made = await olga.app.channels.createChannel(draft);
    if (!made.ok) throw new Error(made.error);
    const { channelId, invite } = made;
    for (const { app } of phones.slice(1)) await app.joinChannel(invite);

    const story: string[] = [];
    const off = new Set<Phone>();
    /** With what the story says of them. */
    const underway = new Map<Promise<unknown>, string>();
    const sent: Posted[] = [];
    const deleted: string[] = [];
    const banned = new Set<Phone>();
    /** Others may be out as well: Olga's phone can die before it hears that the relay has obeyed. */
    const triedToBan = new Set<Phone>();
    let earlier = [official.remember()];
    let texts = 0;

    /** Goes on while others do something, and may never succeed. */
    const begin = (work: Promise<unknown>): void => {
      const run = work.catch(() => {}).finally(() => underway.delete(run));
      underway.set(run, `${story.length}: ${story.at(-1)}`);
    };
    async function post(author: Phone, text = `${nameOf(author)} ${++texts}`): Promise<boolean> {
      const { ok } = await author.app.postToChannel(channelId, text, text);
      if (ok) sent.push({ author, text });
      return ok;
    }
    async function deleteOne(): Promise<void> {
      const posts = (await olga.app.feedPosts(channelId)).filter(({ isLost }) => !isLost);
      await deletePost(pick(posts));
    }
    async function deletePost({ seqNum = -1, body = "" } = {}): Promise<void> {
      if (seqNum < 0) return;
      deleted.push(body); // the relay can obey without her hearing of it
      const { ok } = await olga.app.channels.deletePost(channelId, seqNum);
      if (!ok) deleted.splice(deleted.indexOf(body), 1);
    }
    /** What she was told has failed, if she still sees it: the relay may have obeyed, and gone back since. */
    async function deleteAgain(): Promise<void> {
      await olga.app.loadFeed(channelId);
      for (const one of await olga.app.feedPosts(channelId)) {
        if (deleted.includes(one.body) && !one.isLost) await deletePost(one);
      }
    }
    async function ban(phone: Phone): Promise<void> {
      if (phone === olga || banned.size > 1) return;
      triedToBan.add(phone);
      const { ok } = await olga.app.channels.banMember(channelId, phone.orvelId);
      if (ok) banned.add(phone);
    }
    const forge = () => {
      const from =
        pick([eve, ...phones, null])?.orvelId ?? `EVE${texts % 10}-0000-000${++texts % 10}`;
      const stray = { prevHash: new Uint8Array(32).fill(7) };
      return eve.app.forgePost(channelId, { from, ...pick([{}, {}, stray, { seqNum: 3 }]) });
    };
    /** Rows of one byte, and of as many as the relay takes: the smaller, the more of them. */
    const postRubbish = () => {
      const rowBytes = Math.floor(MAX_ROW_BYTES ** random());
      const rowCount = Math.ceil(random() * Math.min(MAX_ROWS, MAX_RUBBISH_BYTES / rowBytes));
      story.push(`  ${rowCount} rows of ${rowBytes} bytes`);
      return eve.app.postRubbish(channelId, rowCount, rowBytes);
    };
    async function die(phone: Phone): Promise<void> {
      off.add(phone);
      await phone.kill();
    }
    async function wake(phone: Phone): Promise<void> {
      await phone.restore();
      await phone.start();
      off.delete(phone);
    }
    const putBack = () => {
      const keep = Math.floor(random() * earlier.length);
      earlier[keep]?.();
      earlier = earlier.slice(0, keep + 1);
    };

    type Step = [weight: number, name: string, run: (phone: Phone) => unknown];
    const steps: Step[] = [
      [18, "posts", (phone) => begin(post(phone))],
      [6, "reads", (phone) => begin(phone.app.loadFeed(channelId))],
      [2, "sends lost posts again", (phone) => begin(phone.app.sendLostAgain(channelId))],
      [2, "keeps the feed open", (phone) => begin(phone.app.openFeed(channelId))],
      [5, "deletes a post", () => off.has(olga) || begin(deleteOne())],
      [1, "is banned", (phone) => off.has(olga) || (random() < 0.5 && begin(ban(phone)))],
      [3, "makes Eve forge a post", () => off.has(eve) || begin(forge())],
      [3, "makes Eve post rubbish", () => off.has(eve) || begin(postRubbish())],
      [
        2,
        "adds somebody",
        (phone) => {
          const other = pick(phones);
          if (other !== phone && !off.has(other)) begin(phone.scan(other));
        },
      ],
      [2, "dies", die],
      [2, "restarts", (phone) => phone.restart()],
      [2, "is cut off", (phone) => phone.cut()],
      [6, "is back", (phone) => phone.restore()],
      [1, "loses an answer", () => official.spoil("pubchannel:msg", { lost: true })],
      [1, "loses an answer to Olga", () => official.spoil("pubchannel:delete", { lost: true })],
      [4, "sees the relay make a backup", () => earlier.push(official.remember())],
      [3, "sees the relay go back", putBack],
      [1, "waits 20 s", () => relays.jump(20_000)],
    ];
    const weighed = steps.flatMap(([weight, ...step]) => Array<typeof step>(weight).fill(step));

    /** What each phone shows, and what it has to. */
    async function compare(reference: Phone): Promise<void> {
      await reference.app.loadFeed(channelId);
      const all = await reference.app.feedPosts(channelId);
      for (const phone of phones) {
        const { app } = phone;
        await app.loadFeed(channelId);
        const name = nameOf(phone);
        const isIn = (await app.channels.subscribed()).length > 0;
        if (isIn || !triedToBan.has(phone)) {
          expect([name, isIn]).toEqual([name, !banned.has(phone)]);
        }
        if (!isIn) continue;
        const known = await knownTo(phone);
        const posts = await app.feedPosts(channelId);
        const shown = posts.filter(({ isLost }) => !isLost).map(({ body }) => body);
        const wanted = all.filter(({ from }) => known.has(from)).map(({ body }) => body);
        expect([name, ...shown]).toEqual([name, ...wanted]);
        const own = sent.filter(({ author, text }) => author === phone && !deleted.includes(text));
        const there = posts.map(({ body }) => body);
        const missing = own.map(({ text }) => text).filter((text) => !there.includes(text));
        expect([name, ...missing]).toEqual([name]);
      }
    }

    /** The user presses "Send" three times at most. */
    async function postAtLast(author: Phone): Promise<void> {
      if ((await author.app.channels.subscribed()).length === 0) return; // banned
      const press = () => post(author, `${nameOf(author)} at last`).catch(() => false);
      const isSent = (await press()) || (await press()) || (await press());
      expect([nameOf(author), isSent]).toEqual([nameOf(author), true]);
    }

    try {
      for (let i = 0; i < Number(CHANNEL_STEPS); i++) {
        const phone = pick(phones);
        const [name, run] = pick(weighed);
        story.push(`${nameOf(phone)} ${off.has(phone) ? "is started" : name}`);
        await (off.has(phone) ? wake(phone) : run(phone));
        await pause(random() * MAX_PAUSE_MS);
      }
      for (const phone of phones) await wake(phone);
      await until(async () => {
        await relays.jump(11_000); // what waits for an answer gives up
        await Promise.race([Promise.all(underway.keys()), pause(500)]);
        expect([...underway.values()]).toEqual([]);
        return true;
      });
      await relays.jump(2 * HOUR_MS);
      const reference = await startPhone({ relays, name: "Clerk" });
      for (const phone of phones) await reference.scan(phone);
      await Promise.all(phones.map((phone) => phone.isOnline()));
      expect(await reference.app.joinChannel(invite)).toMatchObject({ ok: true });
      for (const name of ["pubchannel:msg", "pubchannel:delete"]) official.spoil(name, {}); // answers arrive
      await deleteAgain();
      const areEqual = () => compare(reference).then(() => true);
      await until(areEqual, 20_000);
      await Promise.all(phones.map(postAtLast));
      await until(areEqual, 20_000);
    } catch (error) {
      console.log(`CHANNEL_SEED=${seed} CHANNEL_STEPS=${CHANNEL_STEPS}\n${story.join("\n")}`);
      throw error;
    }
  },
  300_000,
);
