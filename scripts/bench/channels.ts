/*
 * Times three things for a user who follows many channels: listing them, loading one long history,
 * and checking one signed manifest. The posts must exist before their rows are served, and the
 * feed is read once beforehand so that opening the database counts in no result.
 */
import { generateChannelIdentity, serializeSignedManifest, signManifest } from "@/crypto/channels";
import { loadChannelFeed } from "@/db/local";
import { pause } from "@/platform/time/pause";
import { useChannels } from "@/store/channels";
import { verifiedManifestFor } from "@/store/channels/entries";
import type { ChannelManifest } from "@/types/channel";
import { followChannel, makeUser, serveChannels } from "../../test/fakeChannel";
import { type BenchResult, microsOf, microsOnce } from "./measure";

const FOLLOWED = 100;
const POSTS = 10_000;

/** Runs the work, and watches how long nothing else gets the thread. */
async function withLongestStop(work: () => Promise<unknown>) {
  let isOver = false;
  let longest = 0;
  // Takes its first start time before the work begins, so a stop at the very beginning counts too.
  // If the thread comes back after 3, 40 and 5 ms, `longest` ends at 40.
  const watching = (async () => {
    while (!isOver) {
      const start = performance.now();
      await pause();
      longest = Math.max(longest, performance.now() - start);
    }
  })();
  const micros = await microsOnce(work);
  isOver = true;
  // The last gap may still be open when the work ends; without this wait it would be missing.
  await watching;
  return { micros, stop: longest * 1000 };
}

function manifestText(): string {
  // Taken out here, so that the spread below can't carry the secret into the manifest; it only
  // signs.
  const { channelEd25519Secret, ...identity } = generateChannelIdentity();
  const hash = new Uint8Array(32);
  const manifest: ChannelManifest = {
    ...identity,
    name: "News",
    description: "All that is new",
    avatarHash: null,
    channelType: 0,
    createdAtHourMs: 0,
    manifestSeq: 1,
    contentKeyHash: hash,
    delegationsHash: hash,
    revokedHash: hash,
    pinnedPostSeq: -1,
    discussionsEnabled: true,
  };
  return serializeSignedManifest(manifest, signManifest(manifest, channelEd25519Secret));
}

export async function benchChannels(): Promise<BenchResult[]> {
  const user = await makeUser();
  // From 1, as the long channel below is the hundredth.
  for (let i = 1; i < FOLLOWED; i++) await followChannel(`Channel ${i}`);
  const { channelId, rows, post } = await followChannel("A long one");
  for (let i = 0; i < POSTS; i++) post(user, `Post ${i}: the train was late again.`);
  serveChannels({ [channelId]: rows });
  await loadChannelFeed(channelId); // opens the database
  const { hydrateSubscribed, loadFeed } = useChannels.getState();
  const shown = await microsOnce(hydrateSubscribed);
  await pause(1_000); // until it has given up asking for their manifests
  const load = await withLongestStop(() => loadFeed(channelId, user));
  const text = manifestText();
  return [
    { name: `${FOLLOWED} followed channels, from the key store`, micros: shown },
    { name: `a history of ${POSTS} posts, checked and stored`, micros: load.micros },
    { name: "the longest that it keeps others waiting", micros: load.stop },
    {
      name: "one channel of the directory",
      micros: microsOf(() => void verifiedManifestFor(text)),
    },
  ];
}
