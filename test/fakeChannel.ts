/*
 * Puts a followed channel into the phone's stores and plays the relay that holds its posts.
 * `followChannel` makes the keys and seals each post into `rows`. Given that same array under the
 * channel's ID, `serveChannels` hands out later posts too, through a FakeSocket set as the app's
 * relay socket. `makeUser` gives an author to post as.
 */
import { buildAndSealPost, generateCEK, generateChannelIdentity } from "@/crypto/channels";
import { createIdentity, type Identity } from "@/crypto/identity";
import { nacl } from "@/crypto/primitives";
import {
  type ChannelHead,
  saveChannelMeta,
  saveChannelSecrets,
  saveChannelSigningKey,
} from "@/crypto/publicChannelStore";
import { vault } from "@/crypto/vault";
import { setLoggedIn, setRelaySocket } from "@/socket/relaySocket";
import "@/start/hookOwners";
import type { PostRow } from "@/types/channel";
import { toB64 } from "@/utils/encoding";
import { FakeSocket } from "./fakeSocket";

const PAGE = 200;

export async function makeUser(): Promise<Identity> {
  await vault.unlock("self");
  return createIdentity();
}

/** A channel that this phone follows. Its relay is in this process, and holds what the test gives it. */
export async function followChannel(name: string, owned = false) {
  const { channelId, channelEd25519Pub, channelEd25519Secret } = generateChannelIdentity();
  const cek = generateCEK();
  await saveChannelSecrets(channelId, { cek, capability: nacl.randomBytes(32) });
  // Without `owned` the phone merely follows, but the test still gets the secret in the result.
  if (owned) await saveChannelSigningKey(channelId, channelEd25519Secret);
  await saveChannelMeta(channelId, {
    name,
    description: "",
    channelType: "open",
    avatarHash: null,
    channelEd25519PubB64: toB64(channelEd25519Pub),
  });
  const rows: PostRow[] = [];
  // Each post is built on the head that the one before left; the first starts from null.
  let head: ChannelHead | null = null;
  const post = ({ orvelId, signingSecretKey }: Identity, body: string) => {
    const fields = { from: orvelId, body, ts: Date.now() };
    const built = buildAndSealPost(channelId, fields, head, signingSecretKey, cek);
    rows.push({ seqNum: built.seqNum, ...built.wire });
    head = built.newHead;
  };
  return { channelId, channelEd25519Secret, rows, post };
}

/** Serves pulls page by page, keeps what is posted, and accepts everything else. */
export function serveChannels(rowsOf: Record<string, PostRow[]>): FakeSocket {
  const socket = new FakeSocket("", {});
  socket.acknowledge = (event, { channelId, sinceSeqNum, ciphertext, nonce }) => {
    // The test's own array, not a copy, so what is posted stays for later pulls. For a channel
    // that isn't listed, the array is new at each call and a post is lost.
    const rows = rowsOf[String(channelId)] ?? [];
    if (event === "pubchannel:msg") {
      // With three rows, 0 to 2, the new one gets number 3.
      rows.push({ seqNum: rows.length, ciphertext: String(ciphertext), nonce: String(nonce) });
    }
    if (event !== "pubchannel:pull") return { ok: true };
    // The place in the array counts as the sequence number, so rows must start at 0 and have no
    // gaps. After 199 a pull gives 200 to 399; after -1 it begins with the first row.
    const start = Number(sinceSeqNum) + 1;
    return { ok: true, posts: rows.slice(start, start + PAGE) };
  };
  setRelaySocket(socket.asSocket());
  setLoggedIn(true);
  return socket;
}
