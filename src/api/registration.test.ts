/*
 * Drives registration and the lookups against relays that are started once, and checks the results
 * as well as the requests that the relays logged. The network is shared by all tests, with its
 * logs and moved clocks; only the identity is new for each.
 */
import { afterAll, beforeAll, beforeEach, describe, expect, it } from "vitest";
import { createIdentity, type Identity } from "@/crypto/identity";
import { vault } from "@/crypto/vault";
import { toB64 } from "@/utils/encoding";
import { type Network, startNetwork } from "../../relay/network";
import { ApiError, lookupIdentity, lookupIdentityAt } from "./identityDirectory";
import { ensureRegistered, parseRetryAfterMs } from "./registration";

let network: Network;
let identity: Identity;

beforeAll(async () => {
  network = await startNetwork();
  process.env.GATEWAY = network.addresses[0];
  await vault.unlock("self");
});
afterAll(() => network.stop());
beforeEach(() => {
  identity = createIdentity();
});

const requests = () => network.official.log.map(({ name }) => name);

describe("registration", () => {
  it("publishes the identity and its prekeys, in four trips", async () => {
    // The log goes on from test to test, so only what comes after this point is compared.
    const before = requests().length;
    expect(await ensureRegistered(identity)).toEqual({ ok: true });
    expect(requests().slice(before)).toEqual([
      "GET /identity/challenge",
      "POST /identity",
      "POST /prekeys",
      "GET /identity/:id",
    ]);
    expect(await lookupIdentity(identity.orvelId)).toEqual({
      publicKey: identity.publicKeyB64,
      signingPublicKey: identity.signingPublicKeyB64,
    });
  });

  it.each([
    ["slow", 120_000],
    ["fast", -240_000],
    ["right again", 120_000],
  ])("works with a clock that is %s: the relay tells its time", async (_, jumpMs) => {
    // The jumps add up on the shared relay: 120 s ahead, then 120 s behind, then level again.
    // Either offset is four signing windows of 30 s, so the first signature doesn't fit.
    network.official.jump(jumpMs);
    expect(await ensureRegistered(identity)).toEqual({ ok: true });
  });

  it("never publishes the same prekeys twice", async () => {
    await ensureRegistered(identity);
    const relayBaseUrl = `http://${network.selfHosted.onion}`;
    expect(await ensureRegistered(identity, { relayBaseUrl })).toEqual({ ok: true });
    const keysOf = (log: typeof network.official.log) => {
      // The last upload in each log is the one this test has just caused.
      const set = log.findLast(({ name }) => name === "POST /prekeys")?.body;
      return (set as { oneTimePreKeys: { keyId: number }[] }).oneTimePreKeys;
    };
    const [first, second] = [network.official, network.selfHosted].map(({ log }) => keysOf(log));
    const firstIds = first?.map(({ keyId }) => keyId);
    // Without the count, an empty second set would pass the next line.
    expect(second).toHaveLength(100);
    expect(second?.filter(({ keyId }) => firstIds?.includes(keyId))).toEqual([]);
  });

  it("counts as done when the relay has the identity, and fails for another's key", async () => {
    await ensureRegistered(identity);
    const before = requests().length;
    expect(await ensureRegistered(identity)).toEqual({ ok: true });
    // The relay refuses the identity as known, which ends the upload before any prekeys are sent.
    expect(requests().slice(before)).not.toContain("POST /prekeys");

    // The check after the upload runs for a known identity too, and it is what finds the other
    // key.
    network.official.lieAbout(identity.orvelId, { publicKey: toB64(new Uint8Array(32)) });
    expect(await ensureRegistered(identity)).toEqual({
      ok: false,
      error: "Relay returned a different public key — key mismatch",
    });
  });

  it("fails when somebody else was faster, with a signing key of their own", async () => {
    // Same Orvel ID and public key, but another signing key: the public key matches on lookup, and
    // only the signing key gives it away.
    const { signingPublicKeyB64, signingSecretKey } = createIdentity();
    await ensureRegistered({ ...identity, signingPublicKeyB64, signingSecretKey });
    expect(await ensureRegistered(identity)).toEqual({
      ok: false,
      error: "Relay returned a different signing key — key mismatch",
    });
  });

  it("passes on how long to wait, whatever digits stand in it", async () => {
    // 40900 contains the digits 409, the status that means a known identity. Found in the text,
    // they mustn't turn this refusal into a success.
    const answer = { error: "slow down", retryAfterMs: 40_900 };
    network.official.spoil("POST /identity", { status: 429, answer });
    expect(await ensureRegistered(identity)).toEqual({
      ok: false,
      error: `identity: HTTP 429 — ${JSON.stringify(answer)}`,
      retryAfterMs: 40_900,
    });
  });

  // The body's milliseconds win; without them the header's seconds count, so "120" gives 120000. A
  // negative number and a word give nothing.
  it.each([
    ['{"retryAfterMs":60000}', null, 60_000],
    ["busy", "120", 120_000],
    ['{"retryAfterMs":-1}', "soon", undefined],
  ])("reads %s with the header %s as %s", (body, header, expected) => {
    expect(parseRetryAfterMs(body, { headers: { get: () => header } })).toBe(expected);
  });
});

describe("the directory", () => {
  it("says why it has no record", async () => {
    // Turns the expected rejection into its status; a lookup that succeeds gives the record
    // instead, and fails the comparison.
    const status = (lookup: Promise<unknown>) => lookup.catch((error: ApiError) => error.status);
    expect(await status(lookupIdentity("000-0000-0000"))).toBe(404);
    expect(await status(lookupIdentityAt(network.selfHosted, "000-0000-0000"))).toBe(404);
    const nowhere = { onion: `${"a".repeat(56)}.onion` };
    await expect(lookupIdentityAt(nowhere, "000-0000-0000")).rejects.toEqual(
      new ApiError(0, "Network request failed"),
    );
    // With status 200 it is the shape of the answer that must be refused.
    network.selfHosted.spoil("GET /identity/:id", { status: 200, answer: "no record" });
    await expect(lookupIdentityAt(network.selfHosted, "000-0000-0000")).rejects.toThrow(
      "malformed identity record",
    );
  });
});
