/*
 * Runs the channel store against a fake relay that answers from plain arrays of rows.
 * followChannel stores a channel and gives its rows with a post function that adds to them,
 * serveChannels hands those arrays out, and a test then makes the relay lose, withhold or invent
 * rows by changing an array or the acknowledge function. What the store made of it is read from
 * its feeds, heads and lost marks, while relay.sent shows which rows were asked for. The stores
 * outlive a single test, so beforeEach has to clear them.
 */
import { beforeEach, expect, test, vi } from "vitest";
import {
  buildAndSealPost,
  generateCEK,
  generateChannelIdentity,
  signBan,
  signDelete,
  wrapCEK,
} from "@/crypto/channels";
import type { Identity } from "@/crypto/identity";
import { nacl, sha256 } from "@/crypto/primitives";
import {
  deleteAllChannels,
  deleteChannel,
  getChannelCEK,
  listChannelIds,
  saveBannedMembers,
} from "@/crypto/publicChannelStore";
import { loadChannelFeed, saveContact, withDb } from "@/db/local";
import { setFault } from "@/platform/faults";
import { notifications } from "@/platform/notifications";
import { pause } from "@/platform/time/pause";
import { setLoggedIn } from "@/socket/relaySocket";
import type { PostRow } from "@/types/channel";
import { toB64 } from "@/utils/encoding";
import { keySafe } from "@/utils/itemName";
import { ss } from "@/utils/secureStore";
import { followChannel, makeUser, serveChannels } from "../../test/fakeChannel";
import { randomFrom } from "../../test/phones/randomFrom";
import { emptyFeeds, forgetChannels, lostIn, strangersIn, useChannels } from "./channels";
import { openContentKey } from "./channels/joining";
import { leaveChannel } from "./channels/ownership";
import { channelRelay } from "./channels/relay";
import { sendTombstone } from "./channels/signedRequests";
import { useContacts } from "./contacts";
import { usePreferences } from "./preferences";

const store = useChannels.getState;
/**
 * The texts in the order of the feed; undefined, not an empty list, where no feed is in memory.
 */
const shownIn = (channelId: string) => store().feeds[channelId]?.map(({ body }) => body);

beforeEach(async () => {
  await usePreferences.getState().hydrate(); // notifications wait for it
  // Storage is emptied before memory, so that a test starts with neither. Contacts aren't cleared
  // here; the tests make new users instead.
  await deleteAllChannels();
  forgetChannels();
  await notifications.dismissAll();
});

/**
 * The contact is written to the database and the contacts store is then loaded again, so that both
 * know it. Without a peer, a new user becomes the contact.
 */
async function addContact(peer?: Identity) {
  peer ??= await makeUser();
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
  // Both channels have a stored ban list, but this one also has a list in memory before anything
  // is loaded. Memory wins for it, so "c" stays and "b" is not taken, while the other channel gets
  // its stored "a". Loading twice at once must still list each channel a single time.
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

test("a channel is gone, also when the app ends while it is deleted", async () => {
  const { channelId } = await followChannel("News");
  // Without its content key the channel is in the state that a deletion cut short leaves behind.
  // Loading must not show it, and its id has to be gone from the stored list as well.
  await ss.delete(`orvel.pubchannel.cek.v1.${keySafe(channelId)}`);
  await store().hydrateSubscribed();
  expect(store().subscribed).toEqual([]);
  expect(await listChannelIds()).toEqual([]);
});

test("a channel that is left is no longer muted", async () => {
  const { channelId } = await followChannel("News");
  await store().hydrateSubscribed();
  // "other" is there to show that leaving a channel takes out its own id and no more.
  await usePreferences.getState().set("mutedChannels", [channelId, "other"]);
  await store().removeChannel(channelId);
  expect(usePreferences.getState().mutedChannels).toEqual(["other"]);
  // beforeEach doesn't empty this list, so the test does it.
  await usePreferences.getState().set("mutedChannels", []);
});

test("an own channel is gone or can still be read, though the app ends while it is deleted", async () => {
  const states = new Set<string>();
  // Each round lets one more item be deleted before the fault strikes: none in the first, six in
  // the last. Every round has to end in the error, so a deletion that needed fewer than seven
  // calls would fail this test.
  for (let deletions = 0; deletions < 7; deletions++) {
    const { channelId } = await followChannel("News", true);
    let left = deletions;
    setFault("secureStore.deleteItem", async (work) => {
      if (left-- <= 0) throw new Error("the app has ended");
      return work();
    });
    await expect(deleteChannel(channelId)).rejects.toThrow("ended");
    setFault("secureStore.deleteItem", null);
    forgetChannels();
    await store().hydrateSubscribed();
    const isListed = store().subscribed.some((one) => one.channelId === channelId);
    const isReadable = (await getChannelCEK(channelId)) !== null; // else nobody hears of its end
    // Being listed and being readable must go together at whatever point the deletion broke off.
    // The number of deletions is compared along with it so that a failure names its round.
    expect([deletions, isListed]).toEqual([deletions, isReadable]);
    states.add(isListed ? "there" : "gone");
  }
  // Both outcomes must have come up, else the rounds never crossed the point at which the channel
  // is gone.
  expect(states.size).toBe(2);
});

test("a long history comes in pages, raises no notification, and is kept", async () => {
  const user = await makeUser();
  const peer = await addContact();
  const { channelId, rows, post } = await followChannel("Long");
  for (let i = 0; i < 450; i++) post(i % 2 ? peer : user, `${i}`);
  serveChannels({ [channelId]: rows });
  await store().hydrateSubscribed();
  const loading = store().loadFeed(channelId, user);
  // A head in memory means that the first page has been taken in, so the second load begins with
  // the first already under way. The two together must not show a post twice.
  await expect.poll(() => store().heads[channelId], { interval: 1 }).toBeDefined();
  await Promise.all([loading, store().loadFeed(channelId, user)]);
  expect(shownIn(channelId)).toEqual(rows.map(({ seqNum }) => `${seqNum}`));
  expect(await notifications.shown()).toEqual([]);

  // All three count as new, but the user's own post raises no notification, which leaves two.
  for (const author of [peer, user, peer]) post(author, "new");
  expect(await store().syncSubscribedForBackground(user)).toBe(3);
  await expect.poll(async () => (await notifications.shown()).length).toBe(2);
  emptyFeeds(); // as for another profile, and what this one has stored can't be read
  await withDb((db) => db.run("UPDATE channel_posts SET post_enc = 'encv1:x'"));
  await store().loadFeed(channelId, user);
  // The 450 old posts and the 3 new ones come from the relay once more. As they come as history,
  // the two notifications stay the only ones.
  expect(shownIn(channelId)).toHaveLength(453);
  expect(await notifications.shown()).toHaveLength(2);
});

test("a page of posts may take half a minute", async () => {
  const user = await makeUser();
  const { channelId, rows, post } = await followChannel("News");
  post(user, "from far away");
  const relay = serveChannels({ [channelId]: rows });
  await store().hydrateSubscribed();
  // The original is taken out before it is replaced, so the replacement can pass on to it without
  // calling itself.
  const { timeout } = relay;
  // A limit below 30 seconds fails at once instead of after a wait, so the test needs no real time
  // to tell a limit that is too short.
  relay.timeout = (limitMs) => ({
    emit: (event, payload, onAnswer) => {
      if (limitMs < 30_000) onAnswer(new Error("operation has timed out"));
      else timeout(limitMs).emit(event, payload, onAnswer);
    },
  });
  await store().loadFeed(channelId, user);
  expect(shownIn(channelId)).toEqual(["from far away"]);
});

test("a stranger's posts are in the chain, and show once their author is known", async () => {
  const [user, stranger] = [await makeUser(), await makeUser()];
  const { channelId, rows, post } = await followChannel("News");
  const relay = serveChannels({ [channelId]: rows });
  await store().hydrateSubscribed();
  for (let i = 0; i < 3; i++) post(i === 1 ? user : stranger, `${i}`);
  // Gives the starting points of the pulls that this one load has made. A pull brings the rows
  // after sinceSeqNum, so -1 asks for everything from row 0 on.
  const load = async () => {
    const { length } = relay.sent;
    await store().loadFeed(channelId, user);
    return relay.sent.slice(length).map(({ payload }) => payload.sinceSeqNum);
  };
  // The second pull starts at 2 although rows 0 and 2 can't be shown: a stranger's row moves the
  // head like any other.
  expect(await load()).toEqual([-1, 2]);
  expect(shownIn(channelId)).toEqual(["1"]);
  const close = store().attachLive(user, channelId);
  post(stranger, "3");
  relay.come("pubchannel:msg", { channelId, ...rows[3] });
  // The post stays hidden, so the head is the one sign that it has been taken in.
  await expect.poll(() => store().heads[channelId]?.seqNum).toBe(3);
  close();
  expect(strangersIn(channelId)(store())).toEqual([stranger.orvelId]);
  expect(await store().sendPost(channelId, "4", user)).toEqual({ ok: true });
  emptyFeeds(); // as after a start
  // The head was stored, so a start asks again for row 4 alone and not for the whole history.
  expect(await load()).toEqual([3]);
  await addContact(stranger);
  // A new contact makes the load begin at the first row again, since the hidden posts lie before
  // the head.
  expect(await load()).toEqual([-1, 4]);
  expect(shownIn(channelId)).toEqual(["0", "1", "2", "3", "4"]);
  expect(strangersIn(channelId)(store())).toEqual([]);
});

test("whoever is blocked writes to nobody through a channel, and is heard again afterwards", async () => {
  const user = await makeUser();
  const [peer, other] = [await addContact(), await addContact()];
  const { channelId, rows, post } = await followChannel("Valley");
  serveChannels({ [channelId]: rows });
  await store().hydrateSubscribed();
  post(peer, "before");
  await store().loadFeed(channelId, user);
  await useContacts.getState().setBlocked(peer.orvelId, true);
  // The same text from the blocked peer and from the other one: of the two, one may be shown and
  // one may raise a notification.
  for (const author of [peer, other]) post(author, "while blocked");
  await store().syncSubscribedForBackground(user);
  expect(shownIn(channelId)).toEqual(["before", "while blocked"]);
  await expect.poll(async () => (await notifications.shown()).length).toBe(1);
  await useContacts.getState().setBlocked(peer.orvelId, false);
  // The hidden post was not thrown away for good: a plain load after the unblocking puts it in its
  // place in the feed.
  await store().loadFeed(channelId, user);
  expect(shownIn(channelId)).toEqual(["before", "while blocked", "while blocked"]);
});

test("what somebody posts in another's name isn't shown, and holds up nobody", async () => {
  const [user, eve] = [await makeUser(), await makeUser()];
  const peer = await addContact();
  const { channelId, rows, post } = await followChannel("News");
  serveChannels({ [channelId]: rows });
  await store().hydrateSubscribed();
  const { signingSecretKey } = eve;
  post(peer, "first");
  // These rows name the peer and the user as author but are signed with another's key, so the
  // signature is what must give them away.
  for (const one of [peer, user]) post({ ...one, signingSecretKey }, "forged");
  post(peer, "second");
  await store().loadFeed(channelId, user);
  expect(shownIn(channelId)).toEqual(["first", "second"]);
  // A row that can't be opened at all, with number 4, after "first", the two forgeries and
  // "second". Sending has to get past it, too.
  rows.push({ seqNum: rows.length, ciphertext: "AAAA", nonce: "AAAA" });
  expect(await store().sendPost(channelId, "third", user)).toEqual({ ok: true });
  expect(shownIn(channelId)).toEqual(["first", "second", "third"]);
});

test("what the relay has lost is marked, and can be sent again", async () => {
  const user = await makeUser();
  const peer = await addContact();
  const { channelId, rows, post } = await followChannel("News");
  serveChannels({ [channelId]: rows });
  await store().hydrateSubscribed();
  post(peer, "first");
  for (const text of ["mine", "also mine"]) await store().sendPost(channelId, text, user);
  // The marked posts in the order of the feed, read anew at each call.
  const lost = () => {
    const ids = lostIn(channelId)(store());
    return store().feeds[channelId]?.filter(({ id }) => ids.includes(id)) ?? [];
  };
  // Row 0 stays, and the two own posts are set aside to be put back further down.
  const kept = rows.splice(1);
  await store().loadFeed(channelId, user);
  expect(lost().map(({ body }) => body)).toEqual(["mine", "also mine"]);
  rows.push(...kept); // it was a lie
  await store().loadFeed(channelId, user);
  expect(lost()).toEqual([]);
  rows.splice(1);
  // The relay gives "new" the number 1, which "mine" had before. The feed keeps both, with the
  // lost one first, and "also mine" stays after them with its old number 2.
  await store().sendPost(channelId, "new", user);
  expect(shownIn(channelId)).toEqual(["first", "mine", "new", "also mine"]);
  // The list is made once, before the first sending, so it doesn't shrink under the loop while the
  // marks go. The two get the numbers 2 and 3 and move behind "new".
  for (const one of lost()) {
    expect(await store().sendAgain(channelId, one, user)).toEqual({ ok: true });
  }
  expect(lost()).toEqual([]);
  expect(shownIn(channelId)).toEqual(["first", "new", "mine", "also mine"]);
  expect(rows).toHaveLength(4);
});

test("what is lost is marked, also when a feed can't be read whole", async () => {
  const user = await makeUser();
  const { channelId, rows, post } = await followChannel("News");
  serveChannels({ [channelId]: rows });
  await store().hydrateSubscribed();
  for (const text of ["first", "second", "third"]) post(user, text);
  await store().loadFeed(channelId, user);
  const [, , third] = store().feeds[channelId] ?? [];
  emptyFeeds(); // as after a start
  // Only the stored third post becomes unreadable. The second can still be read and the relay no
  // longer has it, so it must be marked even though the stored feed has a hole after it.
  const spoil = "UPDATE channel_posts SET post_enc = 'encv1:x' WHERE id = ?";
  await withDb((db) => db.run(spoil, [third?.id ?? ""]));
  rows.splice(1);
  await store().loadFeed(channelId, user);
  expect(shownIn(channelId)).toEqual(["first", "second"]);
  expect(lostIn(channelId)(store())).toEqual([store().feeds[channelId]?.[1]?.id]);
});

test("whoever was led beside the chain finds back to it", async () => {
  const user = await makeUser();
  const peer = await addContact();
  const { channelId, rows } = await followChannel("News");
  const cek = await getChannelCEK(channelId);
  if (!cek) throw new Error("no key");
  // The number before is claimed in any case, but the hash is that of whichever post is given. So
  // "beside" says that it follows number 1 while it carries the hash of number 0, and "third" is
  // linked to "second" past it.
  const post = (seqNum: number, body: string, on?: { postHash: Uint8Array }) => {
    const fields = { from: peer.orvelId, body, ts: seqNum };
    const head = on ? { seqNum: seqNum - 1, postHash: on.postHash } : null;
    const built = buildAndSealPost(channelId, fields, head, peer.signingSecretKey, cek);
    return { ...built, row: { seqNum, ...built.wire } };
  };
  const first = post(0, "first");
  const second = post(1, "second", first);
  const beside = post(2, "beside", first);
  const third = post(3, "third", second);
  const junk = { seqNum: 1, ciphertext: "AAAA", nonce: "AAAA" };
  // Unreadable junk stands where "second" belongs, which hides that "beside" has left the chain.
  rows.push(first.row, junk, beside.row);
  const relay = serveChannels({ [channelId]: rows });
  await store().hydrateSubscribed();
  await store().loadFeed(channelId, user);
  expect(shownIn(channelId)).toEqual(["first", "beside"]);
  // Now the relay shows the true row 1 as well, and "third" continues from it. The post from
  // beside the chain stays visible, and one post of the feed is marked as lost.
  rows.splice(1, 2, second.row, beside.row, third.row);
  await store().loadFeed(channelId, user);
  expect(shownIn(channelId)).toEqual(["first", "second", "beside", "third"]);
  expect(lostIn(channelId)(store())).toHaveLength(1);
  // This one is linked to the first post again, as "beside" was, and must not set off another
  // search from the start.
  rows.push(post(4, "faked", first).row);
  const { length } = relay.sent;
  await store().loadFeed(channelId, user);
  const pulls = relay.sent.slice(length).map(({ payload }) => payload.sinceSeqNum);
  expect(pulls).toEqual([2, 4]); // not from the first row again within the hour
});

test("a deletion holds for its post alone, and the owner repeats one that the relay has lost", async () => {
  const user = await makeUser();
  const { channelId, rows } = await followChannel("News", true);
  const relay = serveChannels({ [channelId]: rows });
  const deletions = () => relay.sent.filter(({ event }) => event === "pubchannel:delete").length;
  await store().hydrateSubscribed();
  for (const text of ["first", "second", "third"]) await store().sendPost(channelId, text, user);
  expect(await store().deletePost(channelId, 1)).toEqual({ ok: true });
  expect(shownIn(channelId)).toEqual(["first", "third"]);
  // The owner's store notices that its deletion isn't among the relay's and sends it a second
  // time.
  await store().loadFeed(channelId, user); // this relay tells of no deletion
  expect(deletions()).toBe(2);

  // "third" is still in the feed with number 2, but the relay has no such row. Its deletion is
  // refused without a request, as the number may go to another post.
  rows.splice(1);
  expect(await store().deletePost(channelId, 2)).toEqual({ ok: false, error: "post_lost" });
  for (const text of ["new", "newer"]) await store().sendPost(channelId, text, user);
  // "new" has number 1 now, the number of the deleted "second". Repeating that deletion would hit
  // the wrong post, so the count stays at 2.
  expect(deletions()).toBe(2);
  // Number 2 means "newer" by now. The lost "third" once had the same number and stays in the
  // feed.
  expect(await store().deletePost(channelId, 2)).toEqual({ ok: true });
  expect(shownIn(channelId)).toEqual(["first", "new", "third"]);
});

test("no deletion reaches a relay that was away: it may have given the number to another post", async () => {
  const user = await makeUser();
  const { channelId, rows, post } = await followChannel("News", true);
  for (const text of ["first", "second", "third"]) post(user, text);
  const relay = serveChannels({ [channelId]: rows });
  const deletions = () => relay.sent.filter(({ event }) => event === "pubchannel:delete").length;
  const { acknowledge } = relay;
  await store().hydrateSubscribed();
  await store().loadFeed(channelId, user);
  for (const seqNum of [0, 1]) await store().deletePost(channelId, seqNum);
  // The login is announced anew while the first repeated deletion is on its way, as after a lost
  // connection. The second must then be held back, which makes 2 + 1 requests and not 4.
  relay.acknowledge = (event, payload) => {
    if (event === "pubchannel:delete") setLoggedIn(true);
    return acknowledge(event, payload);
  };
  await store().loadFeed(channelId, user); // this relay tells of no deletion
  expect(deletions()).toBe(3);

  setLoggedIn(false);
  // A deletion asked for without a login doesn't wait for the next one: it fails, and nothing is
  // sent once the login is there.
  const answer = channelRelay().pubchannelDelete(channelId, 2, "");
  setLoggedIn(true);
  await expect(answer).rejects.toThrow("pubchannel:delete_timeout");
  expect(deletions()).toBe(3);
});

test("a deletion takes away nothing from a feed that hasn't been compared with the relay", async () => {
  const user = await makeUser();
  const [news, other] = [await followChannel("News"), await followChannel("Other")];
  const { channelId, rows, post, channelEd25519Secret } = news;
  for (const text of ["first", "second"]) post(user, text);
  const relay = serveChannels({ [channelId]: rows, [other.channelId]: other.rows });
  await store().hydrateSubscribed();
  await store().loadFeed(channelId, user);
  rows.splice(1);
  const { acknowledge } = relay;
  // The deletion comes while another channel is being loaded, after the relay has lost "second"
  // and before this feed has been loaded again.
  relay.acknowledge = (event, payload) => {
    // The signature covers the channel and the number, not the text, so it is valid for whichever
    // post has number 1. Only a comparison with the relay can tell that "second" isn't the one
    // meant.
    const sig = toB64(signDelete(channelId, 1, channelEd25519Secret)); // of the next post with that number
    if (payload.channelId === other.channelId)
      relay.come("pubchannel:delete", { channelId, seqNum: 1, sig });
    return acknowledge(event, payload);
  };
  await store().loadFeed(other.channelId, user);
  await store().loadFeed(channelId, user);
  expect(shownIn(channelId)).toEqual(["first", "second"]);
  expect(lostIn(channelId)(store())).toHaveLength(1);
});

test("a small post takes as long among long ones", async () => {
  const user = await makeUser();
  const [few, long] = [await followChannel("Few words"), await followChannel("Long texts")];
  // Both feeds have 500 posts, so the length of the texts is all that differs between them.
  for (let i = 0; i < 500; i++) {
    few.post(user, "x");
    long.post(user, "x".repeat(44_000));
  }
  serveChannels({ [few.channelId]: few.rows, [long.channelId]: long.rows });
  await store().hydrateSubscribed();
  /** Of a core, which others on a busy machine can't take away. */
  const timeIn = async ({ channelId }: { channelId: string }) => {
    const before = process.cpuUsage();
    await store().sendPost(channelId, "small", user);
    const { user: own, system } = process.cpuUsage(before);
    return own + system;
  };
  const times: [number, number][] = [];
  // The two are measured in turn, so that a busy spell hits both alike.
  for (let i = 0; i < 12; i++) times.push([await timeIn(few), await timeIn(long)]);
  // The fastest of the twelve runs counts for each channel, as anything slower holds work that
  // isn't the sending itself.
  const [among, amongLong] = [0, 1].map((at) => Math.min(...times.map((pair) => pair[at] ?? 0)));
  // Twice as long at most; a busy machine may double that.
  expect(amongLong).toBeLessThan(4 * (among ?? 0));
});

test("a load goes on where an endless one has ended, and finds what was held back", async () => {
  const user = await makeUser();
  const { channelId, rows, post } = await followChannel("News");
  post(user, "first");
  const junk = { ciphertext: "AAAA", nonce: "AAAA" };
  const endless = Array.from({ length: 4500 }, (_, i) => ({ seqNum: i + 1, ...junk }));
  // A copy, so that posts added to rows later stay out of it until the arrays are exchanged.
  const shown = { [channelId]: [...rows, ...endless] };
  const relay = serveChannels(shown);
  await store().hydrateSubscribed();
  await store().loadFeed(channelId, user);
  // One load gives up after a limited number of requests; without that, a relay that never runs
  // out of rows would hold it forever.
  expect(relay.sent).toHaveLength(21);
  await store().loadFeed(channelId, user);
  // The second load went on from where the first had stopped and reached the last junk row.
  expect(relay.payloadOf("pubchannel:pull")).toMatchObject({ sinceSeqNum: 4500 });
  for (let i = 0; i < 3; i++) post(user, "later");
  // The junk disappears, and the three real posts stand at numbers 1 to 3, which the store has
  // long passed. It must go back for them and not wait for rows after 4500.
  shown[channelId] = rows;
  await store().loadFeed(channelId, user);
  expect(shownIn(channelId)).toEqual(["first", "later", "later", "later"]);
});

test("a row that one answer lacks is asked for, before those after it count", async () => {
  const user = await makeUser();
  const { channelId, rows, post } = await followChannel("News");
  for (const text of ["first", "second", "third"]) post(user, text);
  const relay = serveChannels({ [channelId]: rows });
  const honest = relay.acknowledge;
  // Only the first answer leaves out row 1, since the honest function is put back before it is
  // given.
  relay.acknowledge = () => {
    relay.acknowledge = honest;
    return { ok: true, posts: rows.filter(({ seqNum }) => seqNum !== 1) };
  };
  await store().hydrateSubscribed();
  await store().loadFeed(channelId, user);
  expect(shownIn(channelId)).toEqual(["first", "second", "third"]);
  // Rows 0 and 2 came first, so the store asks again from 0 to fill the gap, and then from 2 to
  // learn that nothing follows.
  expect(relay.sent.map(({ payload }) => payload.sinceSeqNum)).toEqual([-1, 0, 2]);
});

test("rows that a relay has invented hold nothing up once it is honest", async () => {
  const user = await makeUser();
  const { channelId, rows, post } = await followChannel("News");
  post(user, "first");
  const relay = serveChannels({ [channelId]: rows });
  const honest = relay.acknowledge;
  // Whatever the starting point, there is one more unreadable row after it. For a pull from -1
  // that is row 0, the place of the real "first".
  relay.acknowledge = (_, { sinceSeqNum }) => ({
    ok: true,
    posts: [{ seqNum: Number(sinceSeqNum) + 1, ciphertext: "AAAA", nonce: "AAAA" }],
  });
  await store().hydrateSubscribed();
  await store().loadFeed(channelId, user);
  expect(relay.sent).toHaveLength(20);
  relay.acknowledge = honest;
  // The new post must get number 1, after a "first" that the lying relay never showed, and not a
  // number after the invented rows.
  expect(await store().sendPost(channelId, "second", user)).toEqual({ ok: true });
  expect(shownIn(channelId)).toEqual(["first", "second"]);
  expect(rows).toHaveLength(2);
});

test.each([1, 2, 3, 4, 5, 6])("no lie of a relay lasts longer than itself: %i", async (seed) => {
  const random = randomFrom(seed);
  const [user, stranger] = [await makeUser(), await makeUser()];
  const peer = await addContact();
  const { channelId, rows, post } = await followChannel("News");
  const relay = serveChannels({ [channelId]: rows });
  const honest = relay.acknowledge;
  // One row in five is told wrongly: left out, given twice, replaced by another row's content
  // under its number, or moved to a number far ahead.
  const lie = (since: number, row: PostRow): PostRow[] => {
    const other = rows[Math.floor(random() * rows.length)] ?? row;
    const lies = [
      [],
      [row, row],
      [{ ...other, seqNum: row.seqNum }],
      [{ ...row, seqNum: since + 9 }],
    ];
    return random() < 0.2 ? (lies[Math.floor(random() * lies.length)] ?? []) : [row];
  };
  relay.acknowledge = (event, payload) => {
    const { posts } = honest(event, payload) as { posts: PostRow[] };
    const since = Number(payload.sinceSeqNum);
    // Junk under the number after the last honest row: with two rows after 4, it gets 7. The next
    // real post will need that very number.
    const junk = { seqNum: since + 1 + posts.length, ciphertext: "AAAA", nonce: "AAAA" };
    // The rows also come in a random order, so the store can't rely on that of the answer.
    const told = posts.flatMap((row) => lie(since, row)).sort(() => random() - 0.5);
    return { ok: random() < 0.9, posts: random() < 0.9 ? [...told, junk] : told };
  };
  await store().hydrateSubscribed();
  // The first 30 posts are from a contact and the rest from a stranger, with a load after every
  // fifth, so lies pile up between honest rows.
  for (let i = 0; i < 60; i++) {
    post(i < 30 ? peer : stranger, `${i}`);
    if (i % 5 === 0) await store().loadFeed(channelId, user);
  }
  relay.acknowledge = honest;
  const texts = rows.map(({ seqNum }) => `${seqNum}`);
  // Two honest loads must be enough to undo whatever the lies have left behind.
  for (let i = 0; i < 2; i++) await store().loadFeed(channelId, user);
  expect(shownIn(channelId)).toEqual(texts.slice(0, 30));
  // The later 30 were read and kept back until now. Making their author a contact must bring out
  // all of them, without gaps or doubles.
  await addContact(stranger);
  for (let i = 0; i < 2; i++) await store().loadFeed(channelId, user);
  expect(shownIn(channelId)).toEqual(texts);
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
  // The signature is valid, but the record names another channel. If it counted, the user would be
  // banned here and the subscription would end before the next step.
  ban(user.orvelId, "another channel");
  ban(peer.orvelId);
  await expect.poll(() => shownIn(channelId)).toEqual(["0", "2"]);
  post(peer, "3");
  post(user, "4");
  // Only row 4 arrives live, so the banned peer's row 3 has to be fetched first. It is read as a
  // link of the chain and then left out, from the stored feed as well.
  relay.come("pubchannel:msg", { channelId, ...rows[4] }); // one was missed
  await expect.poll(() => shownIn(channelId)).toEqual(["0", "2", "4"]);
  expect((await loadChannelFeed(channelId)).posts.map(({ body }) => body)).toEqual(["0", "2", "4"]);
  // The ban is already in memory before it arrives, and it must end the subscription all the same.
  useChannels.setState({ banned: { [channelId]: [user.orvelId] } }); // known by another profile
  ban(user.orvelId);
  await expect.poll(() => store().subscribed).toEqual([]);
  expect(store().endings).toEqual({ [channelId]: "banned" });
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
  // The first reading is still under way when the mode changes. Whatever it finds must not get
  // into the store afterwards, which is why it is awaited before the check.
  usePreferences.setState({ duressActive: true });
  await store().hydrateSubscribed();
  await reading;
  expect(store()).toMatchObject({ hydrated: true, subscribed: [], heads: {} });
  usePreferences.setState({ duressActive: false });
  // The channel comes back from storage, so the mode has emptied memory alone.
  await store().hydrateSubscribed();
  expect(store().subscribed).toMatchObject([{ name: "News" }]);
});

test("only the content key that the manifest names is taken", () => {
  const { channelId } = generateChannelIdentity();
  const [cek, other, capability] = [generateCEK(), generateCEK(), nacl.randomBytes(32)];
  // Both keys are wrapped with the right capability and can be unwrapped. The hash in the manifest
  // is what tells them apart, and the wrong one gives an error code instead of a key.
  const open = (key: Uint8Array) => {
    const envelope = JSON.stringify(wrapCEK(key, capability, channelId));
    return openContentKey(envelope, capability, { channelId, contentKeyHash: sha256(cek) });
  };
  expect(open(cek)).toEqual(cek);
  expect(open(other)).toBe("cek_mismatch");
});

test("what an owner signs has the time at which it leaves, however long the relay was out of reach", async () => {
  const { channelId, channelEd25519Secret } = await followChannel("Own", true);
  const socket = serveChannels({});
  setLoggedIn(false);
  const asked = [
    store().listPendingJoins(channelId),
    store().answerJoinRequest(channelId, "", false),
    sendTombstone(channelId, channelEd25519Secret),
  ];
  // Time passes between asking and reaching the relay, so a timestamp taken when the request was
  // made would lie about 100 ms before reachedAt.
  await pause(100);
  const reachedAt = Date.now();
  setLoggedIn(true);
  await Promise.all(asked);
  // A request that was never sent gives NaN here, and the comparison below fails for it as well.
  const times = ["pending", "approve", "tombstone"].map(
    (request) => Number(socket.payloadOf(`pubchannel:${request}`)?.ts) - reachedAt,
  );
  expect(Math.min(...times)).toBeGreaterThanOrEqual(0);
});

test("a sync in the background doesn't wait for each channel when the relay is gone", async () => {
  for (let i = 0; i < 12; i++) await followChannel(`${i}`);
  serveChannels({});
  await store().hydrateSubscribed();
  const reach = vi.spyOn(channelRelay(), "reach").mockRejectedValue(new Error("offline"));
  expect(await store().syncSubscribedForBackground(await makeUser())).toBe(0);
  // Fewer attempts than channels means that the sync gives up early; otherwise each of the twelve
  // could cost a full wait for the connection.
  expect(reach.mock.calls.length).toBeLessThan(12);
  reach.mockRestore();
});
