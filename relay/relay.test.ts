/*
 * Tests a running relay from outside, over HTTP and WebSockets, as clients would use it. Every
 * test gets a relay of its own in `relay`, which the helpers read when they are called, and which
 * is stopped afterwards. Expiry is tested by moving the relay's clock with `jump`, not by waiting.
 */
import { io, type Socket } from "socket.io-client";
import { afterEach, beforeEach, expect, test } from "vitest";
import { type Relay, startRelay } from "./relay";
import { createClient, createMailbox, sealed, solve } from "./testClient";

const ONION = `${"a".repeat(56)}.onion`;
const DAY_MS = 86_400_000;

let relay: Relay;
beforeEach(async () => {
  // Four zero bits take about 16 hashes on average, so real proofs of work cost the tests next to
  // nothing.
  relay = await startRelay({ onion: ONION, workBits: 4, mailWorkBits: 4 });
});
afterEach(() => relay.stop());

/**
 * Hears only events that arrive after the call, so it must be called before control goes back to
 * the event loop. It has no time limit of its own: an event that never comes ends in the test's
 * timeout.
 */
const next = (socket: Socket, event: string) =>
  new Promise<Record<string, string>>((resolve) => socket.once(event, resolve));

/**
 * `forceNew` keeps sockets to the same address from sharing one connection, as each stands for a
 * different client.
 */
const connect = (auth: object) =>
  io(`http://127.0.0.1:${relay.port}`, { transports: ["websocket"], forceNew: true, auth });

/**
 * Goes through the whole handshake: claim, challenge, signature over the nonce, confirmation. The
 * socket it returns may send at once.
 */
async function openMailbox(mailbox = createMailbox()): Promise<Socket> {
  const socket = connect(mailbox.claim);
  const { nonce = "" } = await next(socket, "mailbox:challenge");
  socket.emit("mailbox:auth:response", { sig: mailbox.prove(nonce) });
  await next(socket, "auth:ok");
  return socket;
}

test("an identity is registered once, by its owner, for a fresh proof of work", async () => {
  const anna = createClient(relay);
  const other = createClient(relay);
  const post = (body: unknown) => anna.call("POST /identity", body);
  const work = () => anna.work("/identity/challenge");

  // Spent by the forged request below, so the following request fails although its identity is
  // genuine.
  const used = await work();
  // Of the right length but not hexadecimal, so it is refused before anything is hashed.
  const wrongNonce = { ...(await work()), powNonce: "xxxxxxxx" };
  const forged = { ...anna.identity(), orvelId: other.orvelId };
  expect(await post({ ...forged, ...used })).toMatchObject({ status: 403 });
  expect(await post({ ...anna.identity(), ...used })).toMatchObject({ status: 403 });
  expect(await post({ ...anna.identity(), ...wrongNonce })).toMatchObject({ status: 403 });
  expect(await post({ ...anna.identity(), ...(await work()) })).toMatchObject({ status: 201 });
  // The work is fresh here, so only the existing registration can be the reason for the conflict.
  expect(await post({ ...anna.identity(), ...(await work()) })).toMatchObject({ status: 409 });
  const { publicKey, signingPublicKey } = anna.identity();
  const { body } = await anna.call(`GET /identity/${anna.orvelId}`);
  expect(body).toEqual({ publicKey, signingPublicKey });
});

test("prekeys need the owner's present signature, and each one-time key goes out once", async () => {
  const anna = createClient(relay);
  await anna.register();
  const other = createClient(relay);
  const keys = anna.preKeys(1);
  const send = (body: object) => anna.call("POST /prekeys", { orvelId: anna.orvelId, ...body });

  // In order: signed by somebody else, signed for another purpose, signed 90 seconds ago, and a
  // signed prekey that belongs to another identity. Later spreads and fields override earlier
  // ones.
  const refused: object[] = [
    { ...keys, ...other.signedRequest("prekeys") },
    { ...keys, ...anna.signedRequest("delete") },
    { ...keys, ...anna.signedRequest("prekeys", Date.now() - 90_000) },
    { ...keys, ...anna.signedRequest("prekeys"), signedPreKey: other.preKeys(0).signedPreKey },
  ];
  for (const body of refused) expect(await send(body)).toMatchObject({ status: 401 });

  expect(await send({ ...keys, ...anna.signedRequest("prekeys") })).toMatchObject({ status: 201 });
  const fetchBundle = async () =>
    (await anna.call(`GET /prekeys/bundle/${anna.orvelId}`)).body.bundle;
  expect(await fetchBundle()).toMatchObject({ oneTimePreKey: keys.oneTimePreKeys[0] });
  // The client sends its set again when it missed the answer.
  await send({ ...keys, ...anna.signedRequest("prekeys") });
  // The set sent again still contains the key given away above. The relay filters it out, and the
  // bundle comes without a one-time key instead of failing.
  expect(await fetchBundle()).not.toHaveProperty("oneTimePreKey");
});

test("malformed, oversized and hostile requests are refused, and the relay stays up", async () => {
  const client = createClient(relay);
  const { claim } = createMailbox();
  // `%E0%A4%A` is a broken percent encoding. `__proto__` and `constructor` must not be found as
  // members that every object inherits. `2 << 20` characters are 2 MiB, over the limit for a body.
  // The claim with another mailbox's id doesn't fit its own key, and the nonces and challenges
  // were never handed out.
  const cases: [route: string, body: unknown, status: number][] = [
    ["GET /nowhere", undefined, 404],
    ["GET /identity/%E0%A4%A", undefined, 400],
    ["POST /identity", "{", 400],
    ["POST /identity", [], 400],
    ["POST /prekeys", { orvelId: "__proto__" }, 404],
    ["POST /prekeys", { orvelId: "x".repeat(2 << 20) }, 413],
    ["POST /mailbox/challenge", { ...claim, mailboxId: createMailbox().claim.mailboxId }, 403],
    ["POST /mailbox/fetch", { ...claim, nonce: "AAAA", sig: "AAAA" }, 401],
    ["POST /blob/upload?powChallenge=a&powNonce=00000000", "blob", 403],
    ["GET /blob/download/none?t=none", undefined, 404],
    ["GET /proxy/linkpreview?url=nowhere", undefined, 404],
    ["GET /proxy/gif/constructor", undefined, 404],
  ];
  for (const [route, body, status] of cases) {
    const answer = await client.call(route, body);
    // The route is part of the comparison so that a failure names it.
    expect([route, answer.status]).toEqual([route, status]);
    expect(answer.body.error).toEqual(expect.any(String));
  }

  // No id at all, an id that isn't a string, a mailbox id without its key, and a list of further
  // mailboxes that isn't JSON.
  for (const auth of [{}, { orvelId: 5 }, { mailboxId: "x" }, { ...claim, binds: "{" }]) {
    expect(await next(connect(auth), "error_msg")).toMatchObject({ for: "auth" });
  }
  // Has its challenge but hasn't answered it, so it may not send yet.
  const stranger = connect(createMailbox().claim);
  await next(stranger, "mailbox:challenge");
  const early = stranger.emitWithAck("envelope:mb", sealed("1", claim.mailboxId));
  expect(await early).toEqual({ ok: false, error: "not_allowed" });
  // An event named like an inherited member, with arguments no handler expects. The health check
  // at the end shows that the relay survived it.
  stranger.emit("constructor", null, 7);
  stranger.emit("mailbox:auth:response", { sig: "AAAA" });
  await next(stranger, "disconnect");
  expect(await client.call("GET /health")).toMatchObject({ status: 200 });
});

test("an envelope waits for its recipient until acknowledged, then the sender hears", async () => {
  const [anna, ben] = [createClient(relay), createClient(relay)];
  await Promise.all([anna.register(), ben.register()]);
  const annasSocket = await anna.login();
  const send = (event: string, envelope: object) => annasSocket.emitWithAck(event, envelope);

  const envelope = sealed("m1", ben.orvelId);
  const named = { ...envelope, from: anna.orvelId };
  const withToken = { ...envelope, deliveryToken: "guessed" };
  // Sealed envelopes must not name their sender, and a delivery token must be right if one is
  // given.
  expect(await send("envelope:v2", named)).toEqual({ ok: false, error: "sender_named" });
  expect(await send("envelope:v2", withToken)).toEqual({ ok: false, error: "bad_delivery_token" });
  expect(await send("envelope:v2", envelope)).toEqual({ ok: true });
  expect(await send("envelope", sealed("m2", ben.orvelId))).toEqual({ ok: true });

  let seen: Record<string, unknown>[] = [];
  const login = async () => {
    seen = [];
    const socket = await ben.login((envelope) => seen.push(envelope));
    // Envelopes arrive some time after login, so this polls; it also checks their order.
    await expect.poll(() => seen.map(({ id }) => id)).toEqual(["m1", "m2"]);
    return socket;
  };
  // The first login leaves without acknowledging, so the second must get both envelopes again.
  (await login()).disconnect();
  (await login()).emit("envelope:ack", { id: "m1" });
  // The sealed envelope reaches ben without a sender, while the plain one carries anna's id.
  expect(seen[0]).not.toHaveProperty("from");
  expect(seen[1]).toMatchObject({ from: anna.orvelId, createdAt: expect.any(Number) });
  // Nothing is awaited between the acknowledgement and this listener, so the event can't slip by.
  expect(await next(annasSocket, "msg:delivered")).toEqual({ msgId: "m1", to: ben.orvelId });
});

test("a mailbox keeps mail for 32 days, for whoever proves its key", async () => {
  const mailbox = createMailbox();
  const client = createClient(relay);
  const sender = await openMailbox();
  const envelope = sealed("m1", mailbox.claim.mailboxId);
  // The first envelope of a connection is refused with a challenge in the answer, from which
  // `solve` finds the nonce.
  const asked = await sender.emitWithAck("envelope:mb", envelope);
  expect(asked).toMatchObject({ ok: false, error: "pow_required" });
  const pow = { challenge: asked.challenge, nonce: solve(asked) };
  const sent = await sender.emitWithAck("envelope:mb", { ...envelope, pow });
  // Stored, but the owner isn't connected, hence not delivered.
  expect(sent).toEqual({ ok: true, delivered: false });

  // Asks for a new nonce each time, since a fetch uses it up. `more` comes last, so it can add
  // fields or replace them.
  const fetchMail = async (more = {}, prover = mailbox) => {
    const { nonce } = (await client.call("POST /mailbox/challenge", mailbox.claim)).body;
    const proof = { nonce, sig: prover.prove(nonce) };
    return client.call("POST /mailbox/fetch", { ...mailbox.claim, ...proof, ...more });
  };
  expect(await fetchMail({}, createMailbox())).toMatchObject({ status: 401 });
  // The failed attempt before took nothing away, and listing doesn't either: the owner's socket
  // gets m1 again below.
  expect((await fetchMail()).body.envelopes).toMatchObject([{ id: "m1" }]);

  const owner = connect(mailbox.claim);
  const { nonce = "" } = await next(owner, "mailbox:challenge");
  owner.emit("mailbox:auth:response", { sig: mailbox.prove(nonce) });
  expect(await next(owner, "envelope:mb")).toMatchObject({ id: "m1" });
  // Needs no work, as this connection has already done it. The owner is connected now, so
  // `delivered` is true.
  const second = await sender.emitWithAck("envelope:mb", { ...envelope, id: "m2" });
  expect(second).toEqual({ ok: true, delivered: true });

  // The acknowledgement takes effect before the mail is listed, so m1 is missing from this very
  // answer.
  expect((await fetchMail({ ackIds: ["m1"] })).body.envelopes).toMatchObject([{ id: "m2" }]);
  // One day past the lifetime, so m2 goes although nobody acknowledged it.
  relay.jump(33 * DAY_MS);
  expect((await fetchMail()).body.envelopes).toEqual([]);
});

test("a further mailbox is bound only with its own signature", async () => {
  const [first, second] = [createMailbox(), createMailbox()];
  // Both rounds send the same claims. When `first` signs for the second mailbox the connection is
  // cut; only the second mailbox's own key gets through.
  for (const prover of [first, second]) {
    const socket = connect({ ...first.claim, binds: JSON.stringify([second.claim]) });
    const { nonce = "" } = await next(socket, "mailbox:challenge");
    const extraSigs = [{ mailboxId: second.claim.mailboxId, sig: prover.prove(nonce) }];
    socket.emit("mailbox:auth:response", { sig: first.prove(nonce), extraSigs });
    await next(socket, prover === second ? "auth:ok" : "disconnect");
  }
});

test("media need a proof of work and a token, and expire", async () => {
  const client = createClient(relay);
  const { powChallenge, powNonce } = await client.work("/blob/challenge");
  const upload = `POST /blob/upload?powChallenge=${powChallenge}&powNonce=${powNonce}`;
  const { id, token } = (await client.call(upload, "encrypted")).body;
  // The same challenge again: it was spent by the upload that succeeded.
  expect(await client.call(upload, "encrypted")).toMatchObject({ status: 403 });
  const download = (given: string) =>
    fetch(`http://127.0.0.1:${relay.port}/blob/download/${id}?t=${given}`);
  expect(await (await download(token)).text()).toBe("encrypted");
  expect((await download("wrong")).status).toBe(404);
  relay.jump(33 * DAY_MS);
  // The token is right, so 410 tells an expired blob from one that was never there or was asked
  // for with a wrong token, which gives 404.
  expect((await download(token)).status).toBe(410);
});

test("GIFs are found by a word, and served under the relay's own address", async () => {
  // The leading space and the capital letter must not keep the word from matching.
  const { body } = await createClient(relay).call("GET /proxy/gif?q=%20Sun");
  // The answer names the onion host, which the test can't reach, so the address is swapped for the
  // local port.
  const urls = body.results.map((one: { media_formats: { tinygif: { url: string } } }) =>
    one.media_formats.tinygif.url.replace(`http://${ONION}`, `http://127.0.0.1:${relay.port}`),
  );
  expect(urls).toHaveLength(1);
  const gif = Buffer.from(await (await fetch(urls[0])).arrayBuffer());
  // The six bytes with which a GIF file of this version starts.
  expect(gif.toString("latin1", 0, 6)).toBe("GIF89a");
});
