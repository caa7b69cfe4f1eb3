import { beforeEach, expect, test } from "vitest";
import { generateCEK, generateChannelIdentity, signBan, wrapCEK } from "@/crypto/channels";
import { nacl, sha256 } from "@/crypto/primitives";
import { deleteAllChannels, saveBannedMembers } from "@/crypto/publicChannelStore";
import { loadChannelFeed, saveContact, withDb } from "@/db/local";
import { notifications } from "@/platform/notifications";
import { toB64 } from "@/utils/encoding";
import { followChannel, makeUser, serveChannels } from "../../test/fakeChannel";
import { emptyFeeds, forgetChannels, useChannels } from "./channels";
import { openContentKey } from "./channels/joining";
import { leaveChannel } from "./channels/ownership";
import { useContacts } from "./contacts";
import { usePreferences } from "./preferences";

const store = useChannels.getState;
const shownIn = (channelId: string) => store().feeds[channelId]?.map(({ body }) => body);

beforeEach(async () => {
  await usePreferences.getState().hydrate(); // notifications wait for it
  await deleteAllChannels();
  forgetChannels();
  await notifications.dismissAll();
});

async function addContact() {
  const peer = await makeUser();
  const { orvelId, publicKeyB64, signingPublicKeyB64 } = peer;
  const known = { verified: false, addedAt: 1, name: "Peer" };
  await saveContact({ orvelId, publicKeyB64, signingPublicKeyB64, ...known });
  await useContacts.getState().hydrate();
  return peer;
}

test("stored channels are there without a relay, and what is in memory holds", async () => {
  const own = await followChannel("Own", true);
  const other = await followChannel("Other");
  await saveBannedMembers(own.channelId, ["a"]);
  await saveBannedMembers(other.channelId, ["b"]);
  useChannels.setState({ banned: { [other.channelId]: ["c"] } });
  await Promise.all([store().hydrateSubscribed(), store().hydrateSubscribed()]);
  expect(store()).toMatchObject({
    hydrated: true,
    subscribed: [
      { channelId: own.channelId, name: "Own", owned: true },
      { channelId: other.channelId, name: "Other", owned: false },
    ],
    banned: { [own.channelId]: ["a"], [other.channelId]: ["c"] },
  });
  expect(await leaveChannel(own.channelId)).toBe(false); // its key is the only one
  expect(await leaveChannel(other.channelId)).toBe(true);
  expect(store().subscribed).toMatchObject([{ name: "Own" }]);
});

test("a long history comes in pages, raises no notification, and is kept", async () => {
  const user = await makeUser();
  const peer = await addContact();
  const { channelId, rows, post } = await followChannel("Long");
  for (let i = 0; i < 450; i++) post(i % 2 ? peer : user, `${i}`);
  serveChannels({ [channelId]: rows });
  await store().hydrateSubscribed();
  await store().loadFeed(channelId, user);
  expect(shownIn(channelId)).toEqual(rows.map(({ seqNum }) => `${seqNum}`));
  expect(await notifications.shown()).toEqual([]);

  for (const author of [peer, user, peer]) post(author, "new");
  expect(await store().syncSubscribedForBackground(user)).toBe(3);
  await expect.poll(async () => (await notifications.shown()).length).toBe(2);
  emptyFeeds(); // as for another profile, and what this one has stored can't be read
  await withDb((db) => db.run("UPDATE channel_feed SET posts_enc = 'encv1:x'"));
  await store().loadFeed(channelId, user);
  expect(shownIn(channelId)).toHaveLength(453);
  expect(await notifications.shown()).toHaveLength(2);
});

test("a banned author's posts are read, and never shown", async () => {
  const user = await makeUser();
  const peer = await addContact();
  const { channelId, channelEd25519Secret, rows, post } = await followChannel("News");
  for (const [i, author] of [user, peer, user].entries()) post(author, `${i}`);
  const relay = serveChannels({ [channelId]: rows });
  await store().hydrateSubscribed();
  await store().loadFeed(channelId, user);
  const close = store().attachLive(user, channelId);
  const ban = (banned: string, channel = channelId) => {
    const banRecord = JSON.stringify({ banned, ts: 1, channelId: channel });
    const banSig = toB64(signBan(channelId, banRecord, channelEd25519Secret));
    relay.come("pubchannel:ban", { channelId, banRecord, banSig });
  };
  ban(user.orvelId, "another channel");
  ban(peer.orvelId);
  await expect.poll(() => shownIn(channelId)).toEqual(["0", "2"]);
  post(peer, "3");
  post(user, "4");
  relay.come("pubchannel:msg", { channelId, ...rows[4] }); // one was missed
  await expect.poll(() => shownIn(channelId)).toEqual(["0", "2", "4"]);
  expect((await loadChannelFeed(channelId)).map(({ body }) => body)).toEqual(["0", "2", "4"]);
  useChannels.setState({ banned: { [channelId]: [user.orvelId] } }); // known by another profile
  ban(user.orvelId);
  await expect.poll(() => store().subscribed).toEqual([]);
  expect(await store().sendPost(channelId, "x", user)).toEqual({
    ok: false,
    error: "not_subscribed",
  });
  close();
});

test("duress mode empties the store, also of what was being read", async () => {
  await followChannel("News");
  const reading = store()
    .hydrateSubscribed()
    .catch(() => {});
  usePreferences.setState({ duressActive: true });
  await store().hydrateSubscribed();
  await reading;
  expect(store()).toMatchObject({ hydrated: true, subscribed: [], heads: {} });
  usePreferences.setState({ duressActive: false });
  await store().hydrateSubscribed();
  expect(store().subscribed).toMatchObject([{ name: "News" }]);
});

test("only the content key that the manifest names is taken", () => {
  const { channelId } = generateChannelIdentity();
  const [cek, other, capability] = [generateCEK(), generateCEK(), nacl.randomBytes(32)];
  const open = (key: Uint8Array) => {
    const envelope = JSON.stringify(wrapCEK(key, capability, channelId));
    return openContentKey(envelope, capability, { channelId, contentKeyHash: sha256(cek) });
  };
  expect(open(cek)).toEqual(cek);
  expect(open(other)).toBe("cek_mismatch");
});
