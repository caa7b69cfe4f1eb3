import { setTimeout as pause } from "node:timers/promises";
import { expect, test } from "vitest";
import type { PostRow } from "@/types/channel";
import { passUntil } from "./byName";
import { type Phone, startPhone } from "./phone";
import { randomFrom } from "./randomFrom";
import { type Relays, startRelays } from "./relays";
import { until } from "./until";

const KILL_MOMENTS_MS = [5, 20, 40, 60, 90, 130];

const HOUR_MS = 3_600_000;

/** Anna owns an open channel, and both know each other. */
async function startChannel(relays: Relays, hasSlowStorage = false) {
  const [anna, ben] = await Promise.all([
    startPhone({ relays, name: "Anna" }),
    startPhone({ relays, name: "Ben", hasSlowStorage }),
  ]);
  await anna.scan(ben);
  await ben.scan(anna);
  const draft = { name: "News", description: "", channelType: "open" } as const;
  const made = await anna.app.channels.createChannel(draft);
  if (!made.ok) throw new Error(made.error);
  await ben.app.joinChannel(made.invite);
  return { anna, ben, ...made };
}

const isUpToDate = (phone: Phone, channelId: string, texts: readonly string[]) =>
  until(async () => {
    await phone.app.loadFeed(channelId);
    expect(await phone.app.feedTexts(channelId)).toEqual(texts);
    return true;
  });

test("a phone that is killed while it reads has every post once, in each of its profiles", async () => {
  const relays = await startRelays();
  const { anna, ben, channelId } = await startChannel(relays, true);
  const texts: string[] = [];
  for (const moment of KILL_MOMENTS_MS) {
    for (let i = 0; i < 3; i++) {
      texts.push(`${moment}: ${i}`);
      await anna.app.postToChannel(channelId, texts.at(-1) ?? "");
    }
    const reading = ben.app.loadFeed(channelId).catch(() => {});
    await pause(moment);
    await ben.kill();
    await reading;
    await ben.start();
    await ben.isOnline();
  }
  await isUpToDate(ben, channelId, texts);

  const notified = ben.tray.items.length;
  const slot = await ben.app.identity.createSlot();
  await ben.app.identity.switchSlot(slot);
  await ben.isOnline();
  await ben.scan(anna);
  await isUpToDate(ben, channelId, texts);
  expect(ben.tray.items).toHaveLength(notified); // nothing of it is new on this phone
  await ben.app.identity.switchSlot("self");
  await ben.isOnline();
  expect((await ben.app.channels.subscribed()).length).toBe(1);
  await isUpToDate(ben, channelId, texts);
});

test("a post whose answer got lost appears once, also when it is tried again", async () => {
  const relays = await startRelays();
  const { anna, ben, channelId } = await startChannel(relays);
  const sendWith = async (how: "lost" | "dropped", text: string) => {
    relays.official.spoil("pubchannel:msg", { [how]: true });
    const { length } = relays.official.log;
    const isThere = () =>
      relays.official.log.slice(length).some(({ name }) => name === "pubchannel:msg");
    const sending = ben.app.postToChannel(channelId, text, `id of ${text}`).catch(String);
    await until(isThere);
    await ben.jump(11_000);
    return sending;
  };
  expect(await sendWith("lost", "one")).toEqual({ ok: true });
  expect(await sendWith("dropped", "two")).toContain("pubchannel:msg_timeout");
  for (const text of ["one", "two", "two"]) {
    expect(await ben.app.postToChannel(channelId, text, `id of ${text}`)).toEqual({ ok: true });
  }
  await ben.restart();
  await ben.isOnline();
  await ben.app.postToChannel(channelId, "two", "id of two");
  await ben.app.postToChannel(channelId, "two"); // on purpose
  expect(await sendWith("lost", "three")).toEqual({ ok: true });
  expect(await ben.app.postToChannel(channelId, "three", "another draft")).toEqual({ ok: true });
  await isUpToDate(anna, channelId, ["one", "two", "two", "three", "three"]);
});

test("a relay that shuffles, repeats and holds back posts changes nothing in the end", async () => {
  const relays = await startRelays();
  const { anna, ben, channelId, invite } = await startChannel(relays);
  const random = randomFrom(7);
  const spoilRows = (answer: unknown) => {
    const { posts } = answer as { posts: PostRow[] };
    const kept = [...posts, ...posts].filter(() => random() < 0.7);
    const wrong = kept.map((row) => (random() < 0.1 ? { ...row, seqNum: row.seqNum + 1 } : row));
    return { ok: true, posts: wrong.sort(() => random() - 0.5) };
  };
  await ben.app.openFeed(channelId);
  relays.official.spoil("pubchannel:pull", { times: 100, change: spoilRows });
  const texts: string[] = [];
  for (let i = 0; i < 20; i++) {
    const author = i % 3 ? anna : ben;
    const sent = await author.app.postToChannel(channelId, `post ${i}`, `id ${i}`);
    if (sent.ok) texts.push(`post ${i}`);
  }
  expect(texts.length).toBeGreaterThan(10);
  relays.official.spoil("pubchannel:pull", {});
  await relays.jump(2 * HOUR_MS); // whoever was led beside the chain looks again once an hour
  const read = async (phone: Phone) => {
    await phone.isOnline();
    await phone.app.loadFeed(channelId);
    const posts = await phone.app.feedPosts(channelId);
    const own = posts.filter(({ from }) => from === phone.orvelId).map(({ body }) => body);
    const isOwn = (text: string) => Number(text.slice(5)) % 3 > 0 === (phone === anna);
    expect(own.every(isOwn)).toBe(true);
    expect(own).toEqual(expect.arrayContaining(texts.filter(isOwn))); // marked, if the others miss it
    return posts.filter(({ isLost }) => !isLost).map(({ body }) => body);
  };
  await until(async () => {
    const feed = await read(anna);
    expect(new Set(feed).size).toBe(feed.length);
    expect(await read(ben)).toEqual(feed);
    return true;
  });

  const draft = { name: "Other", description: "", channelType: "open" } as const;
  await anna.app.channels.createChannel(draft);
  const [, other] = (await fetchListed(relays)) as [unknown, { signed_manifest_blob: string }];
  relays.official.spoil("GET /public-channels/:id/manifest", {
    times: 9,
    status: 200,
    answer: other,
  });
  expect(await ben.app.joinChannel(invite)).toEqual({ ok: false, error: "channel_id_mismatch" });
  await ben.restart();
  await until(async () => (await ben.app.channels.subscribed()).length === 1);
  await pause(300);
  expect(await ben.app.channels.subscribed()).toMatchObject([{ channelId, name: "News" }]);
});

test("a relay that hands out what the owner has changed since undoes nothing", async () => {
  const relays = await startRelays();
  const { anna, ben, channelId } = await startChannel(relays);
  const [old] = await fetchListed(relays);
  const changed = { name: "Private", channelType: "approval" } as const;
  await anna.app.channels.updateChannelInfo(channelId, changed);
  const shownTo = async ({ app }: Phone) => (await app.channels.subscribed())[0];
  await ben.restart();
  await until(async () => (await shownTo(ben))?.name === "Private");

  const isAsked = () =>
    relays.official.log
      .slice(asked)
      .some(({ name }) => name === "GET /public-channels/:id/manifest");
  let asked = 0;
  relays.official.spoil("GET /public-channels/:id/manifest", {
    times: 99,
    status: 200,
    answer: old,
  });
  for (const phone of [ben, anna]) {
    asked = relays.official.log.length;
    await phone.restart();
    await until(isAsked);
    await pause(300);
    expect(await shownTo(phone)).toMatchObject(changed);
  }
  const patch = { description: "New" };
  expect(await anna.app.channels.updateChannelInfo(channelId, patch)).toEqual({ ok: true });
  const [newest] = (await fetchListed(relays)) as { signed_manifest_blob: string }[];
  expect(JSON.parse(newest?.signed_manifest_blob ?? "")).toMatchObject({
    name: "Private",
    description: "New",
    channelType: 3,
    manifestSeq: 3,
  });
});

test("a relay that always has one more row holds up neither posts nor other channels", async () => {
  const relays = await startRelays();
  const { anna, ben, channelId } = await startChannel(relays);
  await anna.app.postToChannel(channelId, "First");
  const draft = { name: "Other", description: "", channelType: "open" } as const;
  const other = await anna.app.channels.createChannel(draft);
  if (!other.ok) throw new Error(other.error);
  await ben.app.joinChannel(other.invite);
  await anna.app.postToChannel(other.channelId, "There");

  const pulls = () => relays.official.log.filter(({ name }) => name === "pubchannel:pull");
  const before = pulls().length;
  const addRow = (answer: unknown) => {
    const asked = pulls().at(-1)?.body as { channelId: string; sinceSeqNum: number };
    if (asked.channelId !== channelId) return answer;
    const { posts } = answer as { posts: PostRow[] };
    const seqNum = (posts.at(-1)?.seqNum ?? asked.sinceSeqNum) + 1;
    return { ok: true, posts: [...posts, { seqNum, ciphertext: "AAAA", nonce: "AAAA" }] };
  };
  relays.official.spoil("pubchannel:pull", { times: 1e6, change: addRow });
  const loading = ben.app.loadFeed(channelId);
  expect(await ben.app.postToChannel(channelId, "Second")).toEqual({ ok: true });
  expect(await anna.app.postToChannel(channelId, "Third")).toEqual({ ok: true });
  await loading;
  await ben.app.loadFeed(other.channelId);
  expect(await ben.app.feedTexts(other.channelId)).toEqual(["There"]);
  expect(pulls().length - before).toBeLessThan(100);

  relays.official.spoil("pubchannel:pull", {});
  for (const phone of [anna, ben]) await isUpToDate(phone, channelId, ["First", "Second", "Third"]);
});

async function fetchListed({ official }: Relays): Promise<unknown[]> {
  const response = await fetch(`http://127.0.0.1:${official.port}/public-channels`);
  return (await response.json()).channels;
}

test("the decoy knows no channels, and joins and makes none", async () => {
  const relays = await startRelays();
  const { anna, ben, channelId, invite } = await startChannel(relays);
  await anna.app.postToChannel(channelId, "Hello");
  await ben.app.loadFeed(channelId);
  const joining = ben.app.joinChannel(invite).catch(() => {});
  await ben.app.setDuress(true);
  await joining;
  const requests = relays.official.log.length;
  const { channels } = ben.app;
  await channels.hydrateSubscribed();
  expect(await channels.subscribed()).toEqual([]);
  expect(await channels.feeds()).toEqual({});
  const draft = { name: "Mine", description: "", channelType: "open" } as const;
  expect(await channels.createChannel(draft)).toMatchObject({ ok: false });
  expect(await ben.app.joinChannel(invite)).toMatchObject({ ok: false });
  expect(await ben.app.postToChannel(channelId, "x")).toMatchObject({ error: "not_subscribed" });
  await ben.app.loadFeed(channelId);
  await channels.removeChannel(channelId);
  const sent = relays.official.log.slice(requests).map(({ name }) => name);
  expect(sent.filter((name) => name.includes("channel"))).toEqual([]);
  await channels.loadDirectory();
  expect(await channels.directory()).toMatchObject([{ name: "News" }]);

  await ben.app.setDuress(false);
  await until(async () => (await channels.subscribed()).length === 1);
  await ben.isOnline();
  await isUpToDate(ben, channelId, ["Hello"]);
});

test("an open feed catches up after its connection was lost, and tells of posts elsewhere", async () => {
  const relays = await startRelays();
  const { anna, ben, channelId } = await startChannel(relays);
  const close = await ben.app.openFeed(channelId);
  await anna.app.postToChannel(channelId, "live");
  await until(async () => (await ben.app.feedTexts(channelId)).length === 1);
  await ben.cut();
  await anna.app.postToChannel(channelId, "missed");
  await ben.restore();
  await ben.app.loadFeed(channelId); // begun before the relay has let him in again
  expect(await ben.app.feedTexts(channelId)).toHaveLength(2);
  await anna.app.postToChannel(channelId, "live again");
  await until(async () => (await ben.app.feedTexts(channelId)).length === 3);
  await close();
  for (let i = 0; i < 12; i++) await anna.app.postToChannel(channelId, `later ${i}`);
  await ben.app.loadFeed(channelId);
  await until(() => ben.tray.items.at(-1)?.body.includes("New post"));
  await until(() => ben.tray.items.length === 10);
});

test("a contact's posts show, also when the key that signs them couldn't be looked up", async () => {
  const relays = await startRelays();
  const { anna, channelId, invite } = await startChannel(relays);
  await anna.app.postToChannel(channelId, "Hello");
  const carla = await startPhone({ relays, name: "Carla" });
  relays.official.spoil("GET /identity/:id", { status: 500 });
  const { publicKeyB64 = "" } = (await anna.app.identity.identity()) ?? {};
  await carla.app.contacts.addFromQR(anna.orvelId, publicKeyB64);
  await pause(500);
  await carla.app.joinChannel(invite);
  await until(async () => (await carla.app.feedTexts(channelId)).length === 1);
});

test("a closed app tells of new posts, also where Tor takes its time", async () => {
  const relays = await startRelays();
  const { anna, ben, channelId } = await startChannel(relays);
  await anna.app.postToChannel(channelId, "read");
  await ben.app.loadFeed(channelId);
  await ben.stop();
  for (const text of ["one", "two"]) await anna.app.postToChannel(channelId, text);
  const closed = await startPhone({ relays, folder: ben.folder, isIdle: true });
  await closed.background();
  await closed.app.setTorTroubles({ bootstrapMs: 40_000 });
  const task = await closed.app.CHANNEL_SYNC_TASK();
  void closed.app.startTask(task, null).catch(() => {});
  await passUntil(relays, () => ben.tray.items.length === 2);
  expect(ben.tray.items).toMatchObject([{ title: "Corvane" }, { data: { channelId } }]);
});

test("a scheduled post goes out once, at its time, whatever is lost on the way", async () => {
  const relays = await startRelays();
  const { anna, ben, channelId } = await startChannel(relays);
  const sendAt = Date.now() + 50_000;
  await ben.app.scheduled.scheduleChannelPost({ channelId, body: "Later", sendAt });
  await anna.app.postToChannel(channelId, "Now");
  relays.official.spoil("pubchannel:msg", { lost: true });
  await relays.jump(50_000);
  await until(() => relays.official.log.filter(({ name }) => name === "pubchannel:msg")[1]);
  await ben.kill();
  await ben.start();
  await ben.isOnline();
  await relays.jump(120_000); // the next try
  await isUpToDate(anna, channelId, ["Now", "Later"]);
  await until(async () => {
    const rows = await ben.app.scheduled.scheduled();
    return rows[0]?.status === "sent";
  });
  await isUpToDate(anna, channelId, ["Now", "Later"]);
});

test("a post that the relay has lost isn't deleted with the next one of that number", async () => {
  const relays = await startRelays();
  const { official } = relays;
  const { anna, ben, channelId } = await startChannel(relays);
  await ben.app.openFeed(channelId);
  const putBack = official.remember();
  await ben.app.postToChannel(channelId, "by Ben");
  await ben.cut();
  putBack();
  await until(() => anna.app.postToChannel(channelId, "by Anna", "1")); // her connection was lost too
  expect(await anna.app.channels.deletePost(channelId, 0)).toEqual({ ok: true });

  official.spoil("pubchannel:pull", { lost: true }); // the relay has told of the deletion by then
  await ben.restore();
  await passUntil(relays, async () => channelId in (await ben.app.channels.troubles()));
  await anna.app.postToChannel(channelId, "and now?");
  await until(async () => {
    const posts = await ben.app.feedPosts(channelId);
    expect(posts.map(({ body, isLost }) => [body, isLost])).toEqual([
      ["by Ben", true],
      ["and now?", false],
    ]);
    return true;
  });
});
