/*
 * Checks that keys and did:key identifiers convert both ways, that malformed identifiers are
 * refused for the right reason, and that a stored record outlives a change of key until it is
 * cleared.
 */
import { base58 } from "@scure/base";
import { expect, it } from "vitest";
import { fromHex } from "@/utils/encoding";
import { ss } from "@/utils/secureStore";
import { clearDID, deriveDIDFromPublicKey, getOrCreateDID, publicKeyFromDID } from "./did";

const key = new Uint8Array(32).fill(7);

it("gives the published identifier of a key and the key back", () => {
  // The Ed25519 example of the did:key specification.
  const did = "did:key:z6MkiTBz1ymuepAQ4HEHYSF1H8quG5GLVVQR3djdX3mDooWp";
  const published = fromHex("3b6a27bcceb6a42d62a3a8d02a6f0d73653215771de243a63ac048a18b59da29");
  expect(deriveDIDFromPublicKey(published)).toBe(did);
  expect(publicKeyFromDID(did)).toEqual(published);
});

// One row for each check in turn: no "z" after the prefix, another codec, and the right codec with
// a single key byte.
it.each([
  ["did:key:6Mk", "DID must start with did:key:z"],
  [`did:key:z${base58.encode(Uint8Array.of(0xec, 1, ...key))}`, "DID key is not an Ed25519 key"],
  [`did:key:z${base58.encode(Uint8Array.of(0xed, 1, 5))}`, "must carry 32 key bytes, got 1"],
])("refuses %s", (did, message) => {
  expect(() => publicKeyFromDID(did)).toThrow(message);
});

it("keeps the identifier of a profile until it is cleared", async () => {
  const first = await getOrCreateDID("04H-MASW-9NF6", key);
  // A different key is passed on purpose: the stored record wins.
  expect(await getOrCreateDID("04H-MASW-9NF6", new Uint8Array(32))).toEqual(first);
  await clearDID("04H-MASW-9NF6");
  const other = await getOrCreateDID("04H-MASW-9NF6", new Uint8Array(32));
  expect(other.did).not.toBe(first.did);
  // A record that can't be parsed counts as none, so the identifier is derived again, and the same
  // key gives the same one.
  await ss.set("orvel.did.v1.04H-MASW-9NF6", "{");
  expect((await getOrCreateDID("04H-MASW-9NF6", key)).did).toBe(first.did);
});
