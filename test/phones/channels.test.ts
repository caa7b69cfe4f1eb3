import { readFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { expect, test } from "vitest";
import type { ChannelType } from "@/crypto/publicChannelStore";
import type { PostRow } from "@/types/channel";
import { type Phone, startPhones } from "./phone";
import { type Relays, startRelays } from "./relays";
import { until } from "./until";

async function makeChannel({ app }: Phone, channelType: ChannelType, name = "News") {
  const made = await app.channels.createChannel({ name, description: "", channelType });
  if (!made.ok) throw new Error(made.error);
  return made;
}

/** Everybody knows everybody. */
async function startFriends<Names extends string[]>(relays: Relays, ...names: Names) {
  const phones = await startPhones(relays, ...names);
  for (const phone of phones as Phone[]) {
    for (const other of phones as Phone[]) if (other !== phone) await phone.scan(other);
  }
  return phones;
}

const channelIds = async ({ app }: Phone) =>
  (await app.channels.subscribed()).map(({ channelId }) => channelId);

const keyItems = ({ folder }: Phone) =>
  Object.keys(JSON.parse(readFileSync(join(folder, "secure-store.json"), "utf8"))).filter((item) =>
    /pubchannel\.(cek|cap|sign)/.test(item),
  );

test("three post at the same moment, again and again, and all feeds are the same", async () => {
  const relays = await startRelays();
  const phones = await startFriends(relays, "Anna", "Ben", "Carla", "Dora");
  const [anna, ben, carla, dora] = phones;
  const { channelId, invite } = await makeChannel(anna, "open");
  const members = [anna, ben, carla];
  for (const { app } of [ben, carla]) {
    expect(await app.joinChannel(invite)).toMatchObject({ ok: true, channelId });
  }
  for (const { app } of members) await app.openFeed(channelId);
  for (let round = 0; round < 8; round++) {
    const posts = members.map(({ app }, i) => app.postToChannel(channelId, `${round} by ${i}`));
    expect(await Promise.all(posts)).toEqual([{ ok: true }, { ok: true }, { ok: true }]);
  }
  const sameFeed = (readers: Phone[], count: number) =>
    until(async () => {
      const feeds = await Promise.all(readers.map(({ app }) => app.feedTexts(channelId)));
      for (const feed of feeds) expect(feed).toEqual(feeds[0]);
      expect(new Set(feeds[0]).size).toBe(count);
      return true;
    });
  await sameFeed(members, 24);

  const [, , third] = (await anna.app.channels.feeds())[channelId] ?? [];
  expect(await anna.app.channels.deletePost(channelId, third?.seqNum ?? -1)).toEqual({ ok: true });
  const { updateChannelInfo } = anna.app.channels;
  expect(await updateChannelInfo(channelId, { name: " " })).toMatchObject({ error: "empty_name" });
  expect(await updateChannelInfo(channelId, { name: " Notes " })).toEqual({ ok: true });
  expect(await ben.app.channels.updateChannelInfo(channelId, {})).toMatchObject({
    error: "not_owner",
  });
  await dora.app.joinChannel(invite);
  expect(await dora.app.channels.subscribed()).toMatchObject([{ name: "Notes", owned: false }]);
  await sameFeed([...members, dora], 23);
  expect(await dora.app.feedTexts(channelId)).not.toContain(third?.body);
  expect(dora.tray.items).toEqual([]); // history is no news
});

test("an owner lets one applicant in and refuses another", async () => {
  const relays = await startRelays();
  const [anna, ben, carla] = await startFriends(relays, "Anna", "Ben", "Carla");
  const { channelId, invite } = await makeChannel(anna, "approval");
  expect(invite).toMatch(/\?p=1$/);
  await anna.app.postToChannel(channelId, "Welcome");
  expect(await anna.app.joinChannel(invite)).toEqual({ ok: true, channelId }); // she is in it
  for (const { app } of [ben, carla]) {
    relays.official.spoil("pubchannel:apply", { delayMs: 300 });
    const applying = app.joinChannel(invite);
    await until(async () => {
      await app.channels.hydrateSubscribed(); // as whenever the app comes to the front
      return (await app.channels.pendingApplications()).length > 0;
    });
    expect(await applying).toMatchObject({ ok: true, applied: true });
    await app.checkApprovals();
    expect(await app.channels.pendingApplications()).toHaveLength(1);
  }
  const { pending } = (await anna.app.channels.listPendingJoins(channelId)) as {
    pending: { joinEpk: string }[];
  };
  expect(pending).toHaveLength(2);
  expect(await ben.app.channels.listPendingJoins(channelId)).toMatchObject({ error: "not_owner" });
  for (const [i, { joinEpk }] of pending.entries()) {
    expect(await anna.app.channels.answerJoinRequest(channelId, joinEpk, i === 0)).toEqual({
      ok: true,
    });
  }
  await ben.restart();
  await ben.isOnline();
  await until(async () => (await ben.app.channels.pendingApplications()).length === 1);
  for (const { app } of [ben, carla]) {
    await app.checkApprovals();
    expect(await app.channels.pendingApplications()).toEqual([]);
  }
  expect(await ben.app.feedTexts(channelId)).toEqual(["Welcome"]);
  expect(await channelIds(carla)).toEqual([]);
});

test("no applicant waits for ever", async () => {
  const relays = await startRelays();
  const [anna, ben, carla, dora] = await startFriends(relays, "Anna", "Ben", "Carla", "Dora");
  const { channelId, invite } = await makeChannel(anna, "approval");
  for (const { app } of [ben, carla, dora]) await app.joinChannel(invite);
  const { channels } = anna.app;
  expect(await channels.updateChannelInfo(channelId, { channelType: "open" })).toEqual({
    ok: true,
  });
  expect(await ben.app.joinChannel(await anna.app.openedInvite(invite))).toMatchObject({
    ok: true,
  });
  expect(await channels.banMember(channelId, carla.orvelId)).toEqual({ ok: true });
  const { pending } = (await channels.listPendingJoins(channelId)) as {
    pending: { joinEpk: string }[];
  };
  for (const { joinEpk } of pending) await channels.answerJoinRequest(channelId, joinEpk, true);
  await carla.app.checkApprovals();
  await dora.app.checkApprovals();
  await ben.restart();
  await until(async () => (await ben.app.channels.subscribed()).length === 1);
  for (const { app } of [ben, carla, dora]) {
    expect(await app.channels.pendingApplications()).toEqual([]);
  }
  expect(await channelIds(dora)).toEqual([channelId]);
  expect(await carla.app.joinChannel(invite)).toEqual({ ok: false, error: "banned" });
});

test("only the owner can take a channel away, also from a phone that was off", async () => {
  const relays = await startRelays();
  const [anna, ben, carla] = await startFriends(relays, "Anna", "Ben", "Carla");
  const { channelId, invite } = await makeChannel(anna, "open");
  for (const { app } of [ben, carla]) {
    await app.joinChannel(invite);
    await app.openFeed(channelId);
  }
  await ben.app.postToChannel(channelId, "by Ben");
  await carla.app.postToChannel(channelId, "by Carla");
  await until(async () => (await carla.app.feedTexts(channelId)).length === 2);

  const sig = Buffer.alloc(64, 1).toString("base64");
  const banRecord = JSON.stringify({ banned: carla.orvelId, ts: 1, channelId });
  relays.official.push(carla.orvelId, "pubchannel:tombstone", { channelId, ts: 1, sig });
  relays.official.push(carla.orvelId, "pubchannel:ban", { channelId, banRecord, banSig: sig });
  relays.official.push(carla.orvelId, "pubchannel:delete", { channelId, seqNum: 1, sig });

  expect(await anna.app.channels.banMember(channelId, ben.orvelId)).toEqual({ ok: true });
  await until(async () => (await channelIds(ben)).length === 0);
  expect(keyItems(ben)).toEqual([]);
  expect(await ben.app.joinChannel(invite)).toEqual({ ok: false, error: "banned" });
  await until(async () => (await carla.app.feedTexts(channelId)).length === 1);
  expect(await carla.app.feedTexts(channelId)).toEqual(["by Carla"]);

  await carla.stop();
  await anna.app.deleteOwnChannel(channelId);
  expect(await channelIds(anna)).toEqual([]);
  await carla.start();
  await carla.isOnline();
  await until(async () => (await channelIds(carla)).length === 1);
  await carla.app.openFeed(channelId).catch(() => {});
  await until(async () => (await channelIds(carla)).length === 0);
  expect(keyItems(carla)).toEqual([]);
});

test("a stranger with the link can silence nobody", async () => {
  const relays = await startRelays();
  const [anna, ben, eve] = await startPhones(relays, "Anna", "Ben", "Eve");
  await anna.scan(ben);
  await ben.scan(anna);
  await eve.scan(anna); // who hasn't accepted her
  const { channelId, invite } = await makeChannel(anna, "readonly");
  await anna.app.postToChannel(channelId, "First");
  for (const { app } of [ben, eve]) await app.joinChannel(invite);
  for (let i = 0; i < 20; i++) {
    expect(await eve.app.postToChannel(channelId, `spam ${i}`)).toEqual({ ok: true });
  }
  expect(await ben.app.postToChannel(channelId, "Hm")).toEqual({ ok: true });
  expect(await anna.app.postToChannel(channelId, "Second")).toEqual({ ok: true });
  const holdBack = (answer: unknown) => {
    const { posts } = answer as { posts: PostRow[] };
    return { ok: true, posts: posts.filter(({ seqNum }) => seqNum !== 22) };
  };
  relays.official.spoil("pubchannel:pull", { change: holdBack });
  await ben.app.loadFeed(channelId);
  expect(await ben.app.feedTexts(channelId)).toEqual(["First", "Hm"]);
  await ben.app.loadFeed(channelId);
  expect(await ben.app.feedTexts(channelId)).toEqual(["First", "Hm", "Second"]);
});

test("whoever has only the link reads the owner's posts after one tap", async () => {
  const relays = await startRelays();
  const [olga, ben, eve] = await startPhones(relays, "Olga", "Ben", "Eve");
  const { channelId, invite } = await makeChannel(olga, "open");
  await olga.app.postToChannel(channelId, "Welcome");
  for (const { app } of [eve, ben]) await app.joinChannel(invite);
  await eve.app.postToChannel(channelId, "Hello");
  await ben.app.loadFeed(channelId);
  expect(await ben.app.feedTexts(channelId)).toEqual([]);
  const [first, ...others] = await ben.app.hiddenAuthors(channelId);
  expect([first, others]).toEqual([olga.orvelId, [eve.orvelId]]);
  await ben.app.contacts.addByOrvelId(olga.orvelId);
  await ben.app.loadFeed(channelId);
  expect(await ben.app.feedTexts(channelId)).toEqual(["Welcome"]);
  expect(await ben.app.hiddenAuthors(channelId)).toEqual([eve.orvelId]);
  await ben.app.postToChannel(channelId, "Thanks");
  await olga.app.loadFeed(channelId);
  expect(await olga.app.contacts.contacts()).toEqual([]); // who reads her is nobody's business
});

test("notifications of posts go when these are deleted or read, or the channel is left", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startFriends(relays, "Anna", "Ben");
  const { channelId, invite } = await makeChannel(anna, "open");
  await anna.app.postToChannel(channelId, "old");
  await ben.app.joinChannel(invite);
  const hearOf = async (...texts: string[]) => {
    for (const text of texts) await anna.app.postToChannel(channelId, text);
    await ben.app.loadFeed(channelId);
    await until(() => ben.tray.items.length === texts.length);
  };
  await hearOf("one", "two");
  const posts = await anna.app.feedPosts(channelId);
  await anna.app.channels.deletePost(channelId, posts[1]?.seqNum ?? -1);
  await ben.app.loadFeed(channelId);
  await until(() => ben.tray.items.length === 1);
  const close = await ben.app.openFeed(channelId);
  await until(() => ben.tray.items.length === 0);
  await close();
  await hearOf("three");
  await ben.app.channels.removeChannel(channelId);
  await until(() => ben.tray.items.length === 0);
});

test("a channel has an owner, also when the app ends while it is made", async () => {
  const relays = await startRelays();
  const [anna] = await startPhones(relays, "Anna");
  const { official } = relays;
  official.spoil("POST /public-channels", { delayMs: 1_000 });
  const draft = { name: "News", description: "", channelType: "open" } as const;
  const making = anna.app.channels.createChannel(draft).catch(() => {});
  await until(() => official.log.some(({ name }) => name === "POST /public-channels"));
  await anna.kill();
  await making;
  await pause(1_000);
  await anna.start();
  await anna.isOnline();
  await anna.app.channels.hydrateSubscribed();
  await until(async () => (await anna.app.channels.subscribed()).length === 1);
  expect(await anna.app.channels.subscribed()).toMatchObject([{ name: "News", owned: true }]);
});

test("a channel's picture is shown only when it is the one that the owner signed", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  const { channelAvatars, channels, files } = anna.app;
  const avatarUri = `${await files.cacheDirectory()}picture.jpg`;
  await files.writeBytes(avatarUri, new Uint8Array(500).fill(7));
  const avatarHash = await channelAvatars.hashLocalFile(avatarUri);
  const draft = { name: "News", description: "", channelType: "open" } as const;
  relays.official.spoil("POST /blob/upload", { delayMs: 500 });
  const creation = channels.createChannel({ ...draft, avatarUri, avatarHash });
  await until(async () => (await channels.subscribed()).length === 1);
  expect(await channels.subscribed()).toMatchObject([{ avatarHash: null }]); // there is no file yet
  const made = await creation;
  if (!made.ok) throw new Error(made.error);
  expect(await channels.subscribed()).toMatchObject([{ avatarHash }]);
  expect(await channels.createChannel({ ...draft, name: "news " })).toMatchObject({
    error: "duplicate_name",
  });
  await ben.app.channels.loadDirectory();
  const [listed] = await ben.app.channels.directory();
  expect(listed).toMatchObject({ ...draft, avatarHash });
  relays.official.spoil("GET /public-channels/:id/avatar", { status: 200, answer: { no: 1 } });
  const { resolveChannelAvatar } = ben.app.channelAvatars;
  expect(await resolveChannelAvatar(made.channelId, avatarHash)).toBeNull();
  const file = await resolveChannelAvatar(made.channelId, avatarHash);
  expect(await ben.app.files.readBytes(file ?? "")).toEqual(new Uint8Array(500).fill(7));
  await ben.app.joinChannel(made.invite);
  await ben.app.channels.removeChannel(made.channelId);
  expect(await ben.app.files.info(file ?? "")).toMatchObject({ exists: false });
});

test("whoever has a channel's old picture gets the new one", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  const { channelId, invite } = await makeChannel(anna, "open");
  const change = async (octet: number) => {
    const file = `${await anna.app.files.cacheDirectory()}${octet}.jpg`;
    await anna.app.files.writeBytes(file, new Uint8Array(500).fill(octet));
    await anna.app.changeChannelPhoto(channelId, file);
  };
  const shownToBen = async () => {
    const [channel] = await ben.app.channels.subscribed();
    const file = await ben.app.channelAvatars.resolveChannelAvatar(channelId, channel?.avatarHash);
    return file && (await ben.app.files.readBytes(file))[0];
  };
  await change(1);
  await ben.app.joinChannel(invite);
  expect(await shownToBen()).toBe(1);
  await change(2);
  await ben.restart();
  await until(async () => (await shownToBen()) === 2);
});

test("a channel that is left while the names of others are on their way stays away", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  const made: string[] = [];
  for (const name of ["First", "Second", "Third"]) {
    const { channelId, invite } = await makeChannel(anna, "open", name);
    await ben.app.joinChannel(invite);
    made.push(channelId);
  }
  const [first = "", second = "", third = ""] = made;
  await anna.app.channels.updateChannelInfo(third, { name: "Last" });
  relays.official.spoil("GET /public-channels/:id/manifest", { delayMs: 2_000 });
  const { length } = relays.official.log;
  await ben.restart();
  const isAsked = ({ name }: { name: string }) => name === "GET /public-channels/:id/manifest";
  await until(() => relays.official.log.slice(length).some(isAsked));
  await ben.app.channels.removeChannel(second);
  await until(async () =>
    (await ben.app.channels.subscribed()).some(({ name }) => name === "Last"),
  );
  expect(await channelIds(ben)).toEqual([first, third]);
});

test("a channel that is joined during a change of profiles shows the next one nothing of the other", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  const { channelId, invite } = await makeChannel(anna, "open");
  await ben.app.joinChannel(invite);
  await ben.app.postToChannel(channelId, "by Ben");
  await ben.app.channels.removeChannel(channelId);
  const work = await ben.app.profiles.createProfile("Work", "#3b82f6");
  relays.official.spoil("GET /public-channels/:id/manifest", { delayMs: 2_000 });
  const joining = ben.app.joinChannel(invite).catch(() => {});
  await ben.app.profiles.switchProfile(work.slotId);
  await joining;
  await ben.app.loadFeed(channelId);
  expect(await ben.app.feedTexts(channelId)).toEqual([]);
});
