/*
 * Exercises the channel cryptography through its public entry point, with real keys and no mocks.
 * One channel, one capability and one content key are made when the module loads and are shared by
 * the tests, while the two authors are created once the vault is open. Most tests make something
 * valid, then change one thing about it and expect null or false. The posts come from a helper
 * that links them as a client would.
 */
import { beforeAll, expect, test } from "vitest";
import type { ChannelManifest, PostRow } from "@/types/channel";
import { toB64, utf8 } from "@/utils/encoding";
import {
  buildAndSealPost,
  deriveChannelDeliveryToken,
  deriveChannelId,
  encodePostBody,
  extractChannelSignerPub,
  generateCEK,
  generateChannelIdentity,
  generateJoinEphemeral,
  hashChannelDeliveryToken,
  ingestChannelPosts,
  normalizePullRow,
  openApprovalCapability,
  openPostBody,
  parseAndVerifyManifest,
  readSealedPost,
  sealApprovalCapability,
  serializeSignedManifest,
  signBan,
  signDelegation,
  signDelete,
  signManifest,
  signPost,
  unwrapCEK,
  verifyBan,
  verifyChannelDeliveryToken,
  verifyDelegatedPost,
  verifyDelete,
  verifyManifest,
  verifyPostSignature,
  wrapCEK,
} from "./channels";
import { createIdentity, type Identity } from "./identity";
import { nacl } from "./primitives";
import type { ChannelHead } from "./publicChannelStore";
import { vault } from "./vault";

const channel = generateChannelIdentity();
const { channelId, channelEd25519Pub, channelEd25519Secret, salt } = channel;
/**
 * Shared by the tests that wrap the content key and those that hand the capability to an
 * applicant.
 */
const capability = nacl.randomBytes(32);
const cek = generateCEK();

const manifest: ChannelManifest = {
  channelId,
  salt,
  channelEd25519Pub,
  name: "Notes",
  description: "",
  avatarHash: null,
  channelType: 1,
  createdAtHourMs: 3_600_000,
  manifestSeq: 1,
  contentKeyHash: new Uint8Array(32).fill(7),
  delegationsHash: new Uint8Array(32),
  revokedHash: new Uint8Array(32),
  pinnedPostSeq: -1,
  discussionsEnabled: true,
};

let anna: Identity;
let ben: Identity;
beforeAll(async () => {
  // Comes before createIdentity, whose signing keys are used through the vault.
  await vault.unlock("self");
  anna = createIdentity();
  ben = createIdentity();
});

/** Posts as they are sent one after another, numbered as their authors expect it. */
function chain(authors: readonly Identity[], start: ChannelHead | null = null) {
  // With no start the first post gets number 0 and the next 1; after a head with number 4 they
  // would be 5 and 6.
  let head = start;
  return authors.map((author, i) => {
    const post = { from: author.orvelId, body: `post ${i}`, ts: i };
    const built = buildAndSealPost(channelId, post, head, author.signingSecretKey, cek);
    // The next post has to name this one's hash, so the posts are built strictly in order.
    head = built.newHead;
    return { ...built, row: { seqNum: built.seqNum, ...built.wire } satisfies PostRow };
  });
}

test("a manifest holds as a whole, whatever the order of its fields", () => {
  const text = serializeSignedManifest(manifest, signManifest(manifest, channelEd25519Secret));
  expect(parseAndVerifyManifest(text)).toEqual(manifest);
  expect(extractChannelSignerPub(text)).toEqual(channelEd25519Pub);
  const fields = JSON.parse(text);
  // The signature covers bytes rebuilt from the parsed fields, not the JSON text, so the order of
  // the keys doesn't count.
  const turned = Object.fromEntries(Object.entries(fields).reverse());
  expect(parseAndVerifyManifest(JSON.stringify(turned))).toEqual(manifest);
  // Each of these is applied alone to a valid manifest. Some fail while parsing, such as the
  // description that is a number or the salt of 15 bytes; others parse well and fail only at the
  // signature, such as manifestSeq 2. The undefined hash vanishes in JSON.stringify, so it stands
  // for a missing field.
  const changes = {
    name: "Other",
    description: 5,
    avatarHash: toB64(new Uint8Array(32)),
    channelType: 1.5, // signs as 1, and reads as another type
    manifestSeq: 2,
    contentKeyHash: null,
    delegationsHash: undefined,
    pinnedPostSeq: 0,
    discussionsEnabled: false,
    salt: toB64(salt.subarray(1)),
  };
  for (const [name, value] of Object.entries(changes)) {
    expect(parseAndVerifyManifest(JSON.stringify({ ...fields, [name]: value })), name).toBeNull();
  }
  // The manifest above has no picture; this one signs the other form, a 1 and the hash instead of
  // a single 0.
  const withPicture = { ...manifest, avatarHash: new Uint8Array(32).fill(1) };
  expect(verifyManifest(withPicture, signManifest(withPicture, channelEd25519Secret))).toBe(true);
  // The key and salt are intact, but the id isn't the one derived from them.
  expect(extractChannelSignerPub(JSON.stringify({ ...fields, channelId: "AAAA" }))).toBeNull();
  // The salt has 16 bytes where a key of 32 is expected.
  expect(() => deriveChannelId(salt, salt)).toThrow("deriveChannelId: invalid public key length");
});

test("the capability opens the content key, and gives a token that the relay can check", () => {
  const { ivB64, wrappedB64 } = wrapCEK(cek, capability, channelId);
  const other = generateChannelIdentity().channelId;
  expect(unwrapCEK(ivB64, wrappedB64, capability, channelId)).toEqual(cek);
  // The channel's id goes into the wrapping key, so the right capability with another id doesn't
  // open it.
  expect(unwrapCEK(ivB64, wrappedB64, capability, other)).toBeNull();
  expect(unwrapCEK(ivB64, "?", capability, channelId)).toBeNull();

  const token = deriveChannelDeliveryToken(capability, channelId);
  expect(token).toMatch(/^[\w-]{22}$/);
  expect(verifyChannelDeliveryToken(token, hashChannelDeliveryToken(token))).toBe(true);
  // The hash of "x" has the right length and the wrong content; the others are no usable hash.
  // Each has to give false and not throw.
  for (const wrong of ["", "?", hashChannelDeliveryToken("x"), undefined]) {
    expect(verifyChannelDeliveryToken(token, wrong)).toBe(false);
  }

  const { publicKey, secretKey } = generateJoinEphemeral();
  // The applicant's public key is all the sealing side needs; the sealed result carries the other
  // public key, with which the applicant computes the same wrapping key.
  const sealed = sealApprovalCapability(capability, toB64(publicKey), channelId);
  expect(openApprovalCapability(sealed, secretKey, channelId)).toEqual(capability);
  expect(openApprovalCapability(sealed, secretKey, other)).toBeNull();
  expect(openApprovalCapability({}, secretKey, channelId)).toBeNull();
  // Sealing throws for a bad key, while opening what came from outside answers null.
  expect(() => sealApprovalCapability(capability, "AAAA", channelId)).toThrow("bad joinEpk");
});

test("what the owner signs holds for that one thing", () => {
  const deletion = signDelete(channelId, 3, channelEd25519Secret);
  expect(verifyDelete(channelId, 3, deletion, channelEd25519Pub)).toBe(true);
  expect(verifyDelete(channelId, 4, deletion, channelEd25519Pub)).toBe(false);
  // A signature of 63 bytes is answered with false, not with an error.
  expect(verifyDelete(channelId, 3, deletion.subarray(1), channelEd25519Pub)).toBe(false);
  // Building the signed bytes throws for this id, and the verifier turns that into false.
  expect(verifyDelete("no id", 3, deletion, channelEd25519Pub)).toBe(false);
  const ban = signBan(channelId, "{}", channelEd25519Secret);
  // The ban covers the record's exact text: the same JSON with one more space no longer matches.
  expect(verifyBan(channelId, "{ }", ban, channelEd25519Pub)).toBe(false);
});

test("the chain is the same for everybody, in whatever order its rows come", () => {
  const posts = chain([anna, ben, anna, ben]);
  const rows = posts.map(({ row }) => row);
  const [first, second, third, fourth] = rows as [PostRow, PostRow, PostRow, PostRow];
  const ingest = (given: PostRow[], head: ChannelHead | null = null) =>
    ingestChannelPosts(channelId, given, cek, head);

  // Rows are sorted by number first, and the second copy of post 1 is passed over because the head
  // has already reached it.
  const all = ingest([fourth, second, first, third, second]);
  expect(all.posts.map(({ post }) => post.body)).toEqual(["post 0", "post 1", "post 2", "post 3"]);
  expect(all).toMatchObject({ head: posts[3]?.newHead, hasStrays: false });

  // Without post 1, post 2 names a hash that isn't the head's. The head stays at post 0, and both
  // later rows count as strays.
  const gap = ingest([first, third, fourth]);
  expect(gap).toMatchObject({ head: posts[0]?.newHead, hasStrays: true });
  // Going on from the old head with the missing row added reaches the same end as reading
  // everything at once.
  expect(ingest([second, third, fourth], gap.head).head).toEqual(posts[3]?.newHead);
  // The sealed post says 0 and the row says 8, so it is dropped before its link is looked at and
  // doesn't count as a stray.
  const misplaced = ingest([{ ...first, seqNum: 8 }]);
  expect(misplaced).toEqual({ posts: [], head: null, hasStrays: false });
  // Ben's secret key under Anna's id. The chain takes the post, since it doesn't check authors;
  // only the signature check with Anna's key tells.
  const inAnnasName = chain([{ ...ben, orvelId: anna.orvelId }]).map(({ row }) => row);
  const [forged] = ingest(inAnnasName).posts; // in its place, and nobody's post
  expect(
    forged && verifyPostSignature(channelId, forged.post, forged.sig, anna.signingPublicKey),
  ).toBe(false);
});

test("whoever the channel has allowed to can post for it, for a time", () => {
  const delegation = {
    channelId,
    delegateeEd25519Pub: anna.signingPublicKey,
    validFrom: 0,
    validUntil: 10,
    delegationSeq: 4,
  };
  const allowed = signDelegation(delegation, channelEd25519Secret);
  const hash = new Uint8Array(32);
  const post = { from: "x", body: "b", seqNum: 0, prevHash: hash, ttlMs: 0, attachmentsHash: hash };
  // Signs the post anew for each time, so a refusal comes from the delegation and not from a stale
  // signature.
  const holds = (ts: number, revoked: number[] = []) => {
    const signature = signPost(channelId, { ...post, ts }, anna.signingSecretKey);
    const given = [delegation, allowed, channelEd25519Pub, new Set(revoked)] as const;
    return verifyDelegatedPost(channelId, { ...post, ts }, signature, ...given);
  };
  // The last moment still counts: 10 holds and 11 doesn't. Revoking number 4 ends the delegation
  // even within its time.
  expect([holds(10), holds(11), holds(10, [4])]).toEqual([true, false, false]);
});

test("a post's body is cleaned, and any other text is itself", () => {
  const media = {
    kind: "image",
    uri: "blob:1",
    mime: "x".repeat(129),
    w: 0,
    durationMs: 0,
  } as const;
  // The name loses its line break, outer spaces and control character, and is cut from 70 letters
  // to 64. The mime of 129 characters and the width 0 are dropped, while a duration of 0 stays.
  const body = encodePostBody("Hi", `\n ${"n".repeat(70)}\u007f `, media);
  expect(openPostBody(body)).toEqual({
    text: "Hi",
    senderName: "n".repeat(64),
    media: { kind: "image", uri: "blob:1", durationMs: 0 },
  });
  // A name with nothing left after cleaning is omitted, not stored as empty.
  expect(encodePostBody("Hi", "\u0000 ")).toBe('{"v":1,"text":"Hi"}');
  // Only a record of version 1 is unpacked; JSON of another version is shown as it stands.
  for (const text of ["plain", '{"v":2,"text":"x"}', "null"]) {
    expect(openPostBody(text)).toEqual({ text, senderName: null, media: null });
  }
  const document = '{"v":1,"text":"x","media":{"kind":"document","uri":"blob:1"}}';
  // The media is refused, but the text is kept.
  expect(openPostBody(document)).toEqual({ text: "x", senderName: null, media: null });
});

test.each([
  [
    { seq_num: 1, ciphertext_b64: "a", nonce_b64: "b" },
    { seqNum: 1, ciphertext: "a", nonce: "b" },
  ],
  [{ seqNum: "1", ciphertext: "a", nonce: "b" }, null],
  [null, null],
])("row %j", (row, normal) => {
  // Both spellings of the fields give the same row; a number sent as text is refused.
  expect(normalizePullRow(row)).toEqual(normal);
});

test("a post that isn't made as the app makes it is refused", () => {
  // Seals any text with the right content key, so that it opens and only its form can be the
  // reason for a refusal.
  const seal = (text: string) => {
    const nonce = nacl.randomBytes(24);
    return [toB64(nacl.secretbox(utf8(text), nonce, cek)), toB64(nonce)] as const;
  };
  for (const text of ["null", "[]", '{"i":{},"s":""}', '{"i":null,"s":"AAAA"}']) {
    expect(readSealedPost(...seal(text), cek)).toBeNull();
  }
});
