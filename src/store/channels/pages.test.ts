/*
 * Runs loading and sending of channel posts against a fake relay, and checks that unreadable rows,
 * strays and lost rows neither hide posts nor cost many pulls. The `rows` array ties it together:
 * tests push to it or cut from it, and the relay serves what stands there, unless a test replaces
 * `relay.acknowledge` to change the answers. `startChannel` comes first, as it makes the user, the
 * channel and the helpers; results are then read from the store and the pulls.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { buildAndSealPost } from "@/crypto/channels";
import type { Identity } from "@/crypto/identity";
import { nacl } from "@/crypto/primitives";
import { deleteAllChannels, getChannelCEK } from "@/crypto/publicChannelStore";
import { deleteChannelFeed, saveContact } from "@/db/local";
import type { PostRow } from "@/types/channel";
import { HOUR_MS } from "@/utils/durations";
import { toB64 } from "@/utils/encoding";
import { followChannel, makeUser, serveChannels } from "../../../test/fakeChannel";
import { emptyFeeds, forgetChannels, lostIn, useChannels } from "../channels";
import { useContacts } from "../contacts";

const store = useChannels.getState;
/**
 * Stands for no post's hash, so a post that names it hangs on nothing in the chain and counts as a
 * stray.
 */
const ELSEWHERE = new Uint8Array(32).fill(7);
const shownIn = (channelId: string) => store().feeds[channelId]?.map(({ body }) => body);

beforeEach(async () => {
  await deleteAllChannels();
  forgetChannels();
});
afterEach(() => void vi.useRealTimers());

async function addContact({ orvelId, publicKeyB64, signingPublicKeyB64 }: Identity) {
  const known = { verified: false, addedAt: 1, name: "Peer" };
  await saveContact({ orvelId, publicKeyB64, signingPublicKeyB64, ...known });
  await useContacts.getState().hydrate();
}

/** What nobody can open. */
function addRubbish(rows: PostRow[], count: number, bytes: number): void {
  const ciphertext = toB64(nacl.randomBytes(bytes));
  for (let i = 0; i < count; i++) {
    rows.push({ seqNum: rows.length, ciphertext, nonce: toB64(nacl.randomBytes(24)) });
  }
}

/** An own channel with three posts. */
async function startChannel() {
  const user = await makeUser();
  const { channelId, rows } = await followChannel("News", true);
  const relay = serveChannels({ [channelId]: rows });
  await store().hydrateSubscribed();
  const cek = await getChannelCEK(channelId);
  if (!cek) throw new Error("no key");
  let postHash: Uint8Array = new Uint8Array(32);
  /** As the relay's next row; on top of the newest post, unless it names another one. Gives what it names. */
  const post = (author: Identity, body: string, named = postHash) => {
    const fields = { from: author.orvelId, body, ts: rows.length };
    const before = { seqNum: rows.length - 1, postHash: named };
    const built = buildAndSealPost(channelId, fields, before, author.signingSecretKey, cek);
    rows.push({ seqNum: built.seqNum, ...built.wire });
    // Compared by reference: a post beside the chain leaves `postHash` as it is, so the next plain
    // call still goes on from the chain's newest post.
    if (named === postHash) postHash = built.postHash;
    return named;
  };
  for (const text of ["first", "second", "third"]) post(user, text);

  const honest = relay.acknowledge;
  const answers: unknown[] = [];
  relay.acknowledge = (event, payload) => {
    const answer = honest(event, payload);
    if (event === "pubchannel:pull") answers.push(answer);
    return answer;
  };
  /** Gives what the relay has handed out. */
  const load = async () => {
    // Emptied in place, for the wrapper above pushes to this very array, also when `sendPost`
    // pulls.
    answers.length = 0;
    await store().loadFeed(channelId, user);
    return { pages: answers.length, bytes: JSON.stringify(answers).length };
  };
  return { user, channelId, rows, post, relay, load };
}

test.each([
  ["many small rows", 21_500, 40],
  ["long ones", 400, 64_000],
])(
  "rubbish is looked at once, and then nobody notices it: %s",
  async (_, count, bytes) => {
    const { user, channelId, rows, load } = await startChannel();
    await load();
    addRubbish(rows, count, bytes);
    const texts = ["first", "second", "third"];
    for (const text of ["fourth", "fifth"]) {
      const press = () => store().sendPost(channelId, text, user, null, null, text);
      // A press may give up while rubbish is still unread. The next one goes on from the row last
      // looked at, and the same draft id keeps the post from appearing twice.
      expect((await press()).ok || (await press()).ok || (await press()).ok).toBe(true);
      addRubbish(rows, 1_000, 40);
      texts.push(text);
    }
    for (let i = 0; i < 3; i++) await load();
    emptyFeeds(); // as after a start
    const { pages, bytes: loaded } = await load();
    // The 1,000 rows behind the head count 156 each, together more than `MAX_REPEATED_BYTES`, so
    // the load begins at the last row looked at. One page shows that the relay still has it; the
    // second is empty and ends the load.
    expect([pages, loaded < 100_000]).toEqual([2, true]);
    expect(shownIn(channelId)).toEqual(texts);
  },
  60_000,
);

test("an open feed goes on by itself until it has the newest post", async () => {
  const { user, channelId, rows, post, load } = await startChannel();
  await load();
  addRubbish(rows, 9_000, 40);
  post(user, "newest");
  const close = store().attachLive(user, channelId);
  await load();
  close();
  expect(shownIn(channelId)?.at(-1)).toBe("newest");
});

test("a row that seems to belong to another chain is a reason to read all anew, but once a day", async () => {
  // Timers stay real, so waiting code goes on; `isOver` reads just `Date.now()`.
  vi.useFakeTimers({ toFake: ["Date"] });
  const { user, rows, post, load } = await startChannel();
  for (let i = 0; i < 1_000; i++) post(user, "old");
  await load();
  const pagesNow = async (hours = 2) => {
    vi.setSystemTime(Date.now() + hours * HOUR_MS);
    return (await load()).pages;
  };
  post(user, "stray", ELSEWHERE);
  expect(await pagesNow()).toBeGreaterThan(5);
  addRubbish(rows, 1, 40);
  // The stray is still there, but the reading above ended at the same head, so it is kept as
  // `harmlessStray` and is no reason any more.
  expect(await pagesNow()).toBeLessThan(3);
  post(user, "stray", ELSEWHERE);
  expect(await pagesNow()).toBeLessThan(5); // from the head that was found right
  expect(await pagesNow()).toBeLessThan(3);
  post(user, "stray", ELSEWHERE);
  // More than a day has passed since `checkedAt`, so the reading starts from nothing instead of
  // from `checkedHead`.
  expect(await pagesNow(25)).toBeGreaterThan(5);
  expect(await pagesNow()).toBeLessThan(3);
});

test("rubbish of many megabytes behind the head is read again once a day at most", async () => {
  vi.useFakeTimers({ toFake: ["Date"] });
  const { user, rows, post, load } = await startChannel();
  await load();
  // 100 rows of 85,336 characters make about 8.5 million: over `COSTLY_BYTES`, so a new doubt has
  // to wait for a day, and over the 8,000,000 that tell a full reading below.
  addRubbish(rows, 100, 64_000);
  const isReadAgain = async (hours: number) => {
    post(user, "stray", ELSEWHERE);
    vi.setSystemTime(Date.now() + hours * HOUR_MS);
    return (await load()).bytes > 8_000_000;
  };
  // Reads the rubbish for the first time and notes its size in the mark, so that the calls below
  // measure repeated readings.
  await load();
  expect([await isReadAgain(2), await isReadAgain(2), await isReadAgain(25)]).toEqual([
    true,
    false,
    true,
  ]);
});

test("whoever posts beside the chain after each post holds up nobody", async () => {
  const { user, channelId, rows, post, relay, load } = await startChannel();
  await load();
  addRubbish(rows, 10_000, 40);
  const texts = ["fourth", "fifth", "sixth"];
  let pullsBefore = 0;
  const countPulls = () => relay.sent.filter(({ event }) => event === "pubchannel:pull").length;
  for (const text of texts) {
    pullsBefore = countPulls();
    const press = () => store().sendPost(channelId, text, user, null, null, text);
    expect((await press()).ok || (await press()).ok || (await press()).ok).toBe(true);
    post(user, "stray", ELSEWHERE);
  }
  expect(countPulls() - pullsBefore).toBeLessThan(10);
  expect(shownIn(channelId)).toEqual(["first", "second", "third", ...texts]);
});

test("of two posts that name the head the first one counts, also for who has only heard of the other", async () => {
  const { user, channelId, rows, post, relay, load } = await startChannel();
  await load();
  const close = store().attachLive(user, channelId);
  // The inner call gives back the hash of "third", which it named itself, so both posts name the
  // same head. "beside" is row 4, and the relay announces that one alone.
  post(user, "beside", post(user, "fourth"));
  relay.come("pubchannel:msg", { channelId, ...rows[4] });
  await expect.poll(() => shownIn(channelId)).toEqual(["first", "second", "third", "fourth"]);
  close();
});

test("a post gets through while others post all the time", async () => {
  const { user, channelId, rows, relay, load } = await startChannel();
  const { acknowledge } = relay;
  let isOnItsWay = false;
  relay.acknowledge = (event, payload) => {
    // With 30 rows in between, copy k, counted from 0, is built for row `lastRow + 1 + 2k` but
    // gets `lastRow + 31 + k`: these meet at k = 30. Bursts of 1, 4 and 16 copies are too small
    // for that; 64 suffice.
    if (event === "pubchannel:msg" && !isOnItsWay) addRubbish(rows, 30, 40);
    isOnItsWay = event === "pubchannel:msg"; // its copies follow at once
    // Each pull brings new rows, so no load can wait for an empty page. 15 are fewer than
    // `SHORT_PAGE.rows`, which shows that the end is near.
    if (event === "pubchannel:pull") addRubbish(rows, 15, 40);
    return acknowledge(event, payload);
  };
  expect(await store().sendPost(channelId, "fourth", user)).toEqual({ ok: true });
  relay.acknowledge = acknowledge;
  for (let i = 0; i < 3; i++) await load();
  expect(shownIn(channelId)).toEqual(["first", "second", "third", "fourth"]);
});

test("when the relay has lost an old post, nobody loses what follows it", async () => {
  const { user, channelId, rows, post, relay, load } = await startChannel();
  const stranger = await makeUser();
  post(stranger, "fourth");
  await load();
  const { acknowledge } = relay;
  relay.acknowledge = (event, payload) => {
    const answer = acknowledge(event, payload) as { posts?: PostRow[] };
    return { ...answer, posts: answer.posts?.filter(({ seqNum }) => seqNum !== 1) };
  };
  // Knowing the stranger makes `beginLoad` start anew, and that reading stops at the missing row
  // 1. `endLoad` then sees that the relay still has the former head and returns to it.
  await addContact(stranger);
  await load();
  expect(await store().sendPost(channelId, "fifth", user)).toEqual({ ok: true });
  expect(shownIn(channelId)).toEqual(["first", "second", "third", "fifth"]);
  expect(lostIn(channelId)(store())).toEqual([]);
  expect(store().troubles).toEqual({});

  await deleteChannelFeed(channelId);
  emptyFeeds(); // as for somebody who joins now
  const { length } = rows;
  // No former head is left to return to, and "third" behind the gap names a post that wasn't
  // handed out, so the gap isn't harmless and nothing is sent.
  expect(await store().sendPost(channelId, "x", user)).toEqual({ ok: false, error: "channel_gap" });
  expect(rows).toHaveLength(length);
  expect(shownIn(channelId)).toEqual(["first"]);
  expect(store().troubles).toEqual({ [channelId]: "channel_gap" });
});

test("a lost post on which nobody has posted holds up nobody, though its number isn't given again", async () => {
  const { user, channelId, rows, post, relay, load } = await startChannel();
  post(user, "fourth");
  await load();
  const { acknowledge } = relay;
  relay.acknowledge = (event, payload) => {
    const answer = acknowledge(event, payload) as { posts?: PostRow[] };
    return { ...answer, posts: answer.posts?.filter(({ seqNum }) => seqNum !== 3) };
  };
  for (const text of ["fifth", "sixth"]) {
    expect(await store().sendPost(channelId, text, user)).toEqual({ ok: true });
  }
  // Four rows were there before, so both posts together may take five tries at most. One built for
  // the lost row 3 is in vain, as the relay gives it a later number.
  expect(rows.length).toBeLessThan(10);
  expect(lostIn(channelId)(store())).toHaveLength(1);
  await deleteChannelFeed(channelId);
  emptyFeeds(); // as for somebody who joins now
  await load();
  // "fifth" names "third", not the lost post, so `isGapHarmless` lets the reading go on behind the
  // gap.
  expect(shownIn(channelId)).toEqual(["first", "second", "third", "fifth", "sixth"]);
});

test("what the relay has after all isn't sent again", async () => {
  const { user, channelId, rows, load } = await startChannel();
  await load();
  // Takes "third" out of the array that the relay serves; the next load misses its head, reads
  // anew and marks the post as lost.
  const kept = rows.splice(2);
  await load();
  const lost = store().feeds[channelId]?.find(({ id }) => lostIn(channelId)(store()).includes(id));
  if (!lost) throw new Error("nothing is marked");
  rows.push(...kept);
  // The channel is pulled before anything is built, and with the post back in its place the
  // sending ends there with success.
  expect(await store().sendAgain(channelId, lost, user)).toEqual({ ok: true });
  expect(rows).toHaveLength(3);
  expect(lostIn(channelId)(store())).toEqual([]);
});
