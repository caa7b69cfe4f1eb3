/*
 * Starts a relay and checks its channels over HTTP and over logged-in sockets. Each test gets a
 * new relay, so channels and post numbers start from nothing. register() puts one channel on the
 * relay and hands back what its owner holds, login() gives a connected identity, and ask() sends
 * one channel event and waits for the answer. The tests go through the replacing of a manifest,
 * the life of a channel from its first post to its tombstone, and applications to join.
 */
import type { Socket } from "socket.io-client";
import { afterEach, beforeEach, expect, test } from "vitest";
import {
  deriveChannelDeliveryToken,
  generateChannelIdentity,
  hashChannelDeliveryToken,
  serializeSignedManifest,
  signApprove,
  signBan,
  signDelete,
  signManifest,
  signTombstone,
} from "@/crypto/channels";
import type { ChannelManifest } from "@/types/channel";
import { toB64 } from "@/utils/encoding";
import { type Relay, startRelay } from "./relay";
import { createClient } from "./testClient";

let relay: Relay;
beforeEach(async () => {
  relay = await startRelay({ onion: `${"a".repeat(56)}.onion`, workBits: 4 });
});
afterEach(() => relay.stop());

/**
 * A refusal comes back as an answer with ok false and an error, so the tests compare it and need
 * not catch anything.
 */
const ask = (socket: Socket, event: string, payload: object): Promise<Record<string, unknown>> =>
  socket.emitWithAck(`pubchannel:${event}`, payload);

async function login() {
  const client = createClient(relay);
  await client.register();
  return { client, socket: await client.login() };
}

/**
 * Registers at manifest number 2, which leaves room for an equal and a newer number later. The
 * repeated call must give 409, since an id can be taken once.
 */
async function register() {
  const { channelEd25519Secret: secret, ...identity } = generateChannelIdentity();
  const { channelId } = identity;
  const deliveryToken = deriveChannelDeliveryToken(new Uint8Array(32), channelId);
  const hash = new Uint8Array(32);
  // Signs with the one secret of this identity, so versions differ only in number and name. The
  // name shows which version the relay holds.
  const manifestOf = (manifestSeq: number) => {
    const manifest: ChannelManifest = {
      ...identity,
      name: `Version ${manifestSeq}`,
      description: "",
      avatarHash: null,
      channelType: 0,
      createdAtHourMs: 0,
      manifestSeq,
      contentKeyHash: null,
      delegationsHash: hash,
      revokedHash: hash,
      pinnedPostSeq: -1,
      discussionsEnabled: true,
    };
    return {
      signedManifestBlob: serializeSignedManifest(manifest, signManifest(manifest, secret)),
    };
  };
  const registration = {
    ...manifestOf(2),
    deliveryTokenHashB64: hashChannelDeliveryToken(deliveryToken),
    channelType: "open",
    contentKeyEnvelope: "{}",
  };
  const { call } = createClient(relay);
  expect(await call("POST /public-channels", registration)).toMatchObject({ status: 201 });
  expect(await call("POST /public-channels", registration)).toMatchObject({ status: 409 });
  return { channelId, secret, deliveryToken, manifestOf, call };
}

/**
 * The nonce must have exactly 24 bytes; of the ciphertext the relay checks the size.
 */
const post = { ciphertext: toB64(new Uint8Array(40)), nonce: toB64(new Uint8Array(24)) };

test("a manifest is replaced only by a newer one of the same key", async () => {
  const { channelId, manifestOf, call } = await register();
  const path = `/public-channels/${encodeURIComponent(channelId)}/manifest`;
  expect(await call(`PUT ${path}`, manifestOf(2))).toMatchObject({ status: 409 });
  expect(await call(`PUT ${path}`, manifestOf(3))).toMatchObject({ status: 200 });
  const other = await register();
  // Number 9 is newer and properly signed, yet it belongs to another channel than the path names.
  expect(await call(`PUT ${path}`, other.manifestOf(9))).toMatchObject({ status: 400 });
  const { body } = await call(`GET ${path}`);
  expect(JSON.parse(body.signed_manifest_blob).name).toBe("Version 3");
});

test("members post, page by page; the banned and those of a deleted channel hear only why", async () => {
  const { channelId, secret, deliveryToken } = await register();
  const { client, socket } = await login();
  const member = { channelId, deliveryToken };
  // The last deliveryToken wins over the spread one, so only the token is wrong here.
  expect(await ask(socket, "msg", { ...member, ...post, deliveryToken: "x" })).toEqual({
    ok: false,
    error: "bad_delivery_token",
  });
  // 65,537 bytes, one more than a post may have.
  const large = toB64(new Uint8Array((64 << 10) + 1));
  expect(await ask(socket, "msg", { ...member, ...post, ciphertext: large })).toMatchObject({
    error: "too_large",
  });
  // Numbers 0 to 202: a full page of 200 and three more. The two refused posts above took no
  // number.
  for (let i = 0; i < 203; i++) await ask(socket, "msg", { ...member, ...post });
  const pushed: string[] = [];
  socket.onAny((event) => pushed.push(event));
  const sig0 = toB64(signDelete(channelId, 0, secret));
  await ask(socket, "delete", { channelId, seqNum: 0, sig: sig0 });
  const half = { channelId, seqNum: 0.5, sig: sig0 }; // signed with the same bytes
  expect(await ask(socket, "delete", half)).toMatchObject({ ok: false });
  // Drops the live push of the deletion, which this socket heard because posting had made it a
  // follower.
  pushed.length = 0;
  const pull = (sinceSeqNum: number) => ask(socket, "pull", { channelId, sinceSeqNum });
  expect((await pull(-1)).posts).toHaveLength(200);
  expect((await pull(199)).posts).toMatchObject([
    { seqNum: 200 },
    { seqNum: 201 },
    { seqNum: 202 },
  ]);
  // Goes on from 202, where the last page ended, so nothing is pushed. The page is empty and ends
  // the load, so the same pull below counts as a new one.
  await pull(202);
  expect(pushed).toEqual(["pubchannel:delete"]); // once a load
  await pull(202);
  expect(pushed).toEqual(["pubchannel:delete", "pubchannel:delete"]);

  const banRecord = JSON.stringify({ banned: client.orvelId, ts: 1, channelId });
  const banSig = toB64(signBan(channelId, banRecord, secret));
  expect(await ask(socket, "ban", { channelId, banRecord: "{}", banSig })).toMatchObject({
    error: "bad_signature",
  });
  // The repeated ban makes no second record, which is why each load below brings it once.
  for (let i = 0; i < 2; i++) await ask(socket, "ban", { channelId, banRecord, banSig });
  expect(await ask(socket, "msg", { ...member, ...post })).toMatchObject({ error: "banned" });
  pushed.length = 0;
  expect((await pull(-1)).posts).toEqual([]);
  const sig = toB64(signTombstone(channelId, 1, secret));
  await ask(socket, "tombstone", { channelId, ts: 1, sig });
  expect((await pull(-1)).posts).toEqual([]);
  const [deletion, ban, tombstone] = ["delete", "ban", "tombstone"].map(
    (one) => `pubchannel:${one}`,
  );
  // The first pull brings the deletion and the ban, the second brings both again and the
  // tombstone. There is no live tombstone, as the ban has taken this identity out of the
  // followers.
  expect(pushed).toEqual([deletion, ban, deletion, ban, tombstone]);
  expect(await ask(socket, "join", member)).toMatchObject({ error: "not_found" });
});

test("of several applications by one identity the newest counts", async () => {
  const { channelId, secret } = await register();
  const { socket } = await login();
  const [first, second] = [1, 2].map((n) => toB64(new Uint8Array(32).fill(n))) as [string, string];
  // Both come from one identity, so the second replaces the first, whose key then finds nothing.
  for (const joinEpk of [first, second]) await ask(socket, "apply", { channelId, joinEpk });
  const check = async (joinEpk: string) =>
    (await ask(socket, "check_approval", { channelId, joinEpk })).status;
  expect([await check(first), await check(second)]).toEqual(["not_found", "pending"]);
  const answer = (envelope: string) => {
    const sig = toB64(signApprove(channelId, second, 1, secret));
    return ask(socket, "approve", { channelId, joinEpk: second, envelope, ts: 1, sig });
  };
  await answer("{}");
  expect(await check(second)).toBe("approved");
  // A refusal removes the application, so its key is as unknown as before it applied.
  await answer("");
  expect(await check(second)).toBe("not_found");
});
