/*
 * Opens one box and one sealed envelope kept as constants and expects the same inner record from
 * both. A round trip would still pass if writing and reading changed together; this test fails
 * then. Replacing the constants to make it pass would hide that stored envelopes no longer open.
 */
import { expect, it } from "vitest";
import { openEnvelope, openEnvelopeV2 } from "./envelope";
import { importIdentity } from "./identity";
import { vault } from "./vault";

/** Envelopes made once and kept: phones and stored mail out there have this form. */

const BOX = {
  ciphertextB64:
    "U+w1Q3ynEt8/R0uRfjhzXbrd5nN5JyJOBII7RYForJ0sSy1IZDLY4+E/WBpfPlQB+sARf7cRKn+65l1G+RqZd+sclZ4Lt0aY2iSwD1NCZdHHRMi4cZWIylq2vWsH6yGRBUNa/ygzJiPRzkDG4HYoZGbYZpX7zYFWwQj0vnABq1KjpDC6C4jQg0iw0Nz6rred9ZDkA3JJuWlCmQcFDbGj5RrkX4OhA3Z3f+EB/zA05OtbuElc9Q5nMCyzjw86pxMmuqx8mlGjTWKFU9EvPeohe368McBv9BpCTTvNOnn0XozgeUOA8+9g7imJSWKvfTWC9tKKnSg+hRmzMy5LxZeBxa3bshi1kVH9zmJyIl7aN7k=",
  nonceB64: "cZW9OJAUrIcc78eeAGIfW7BdWoSkvxnA",
};

const SEALED = {
  ciphertext:
    "cPSBJxdptB4SdW2b53LuJfTrSBA3HncjcvDAg3SbhIStZs7YaHGol++M2BJFdw4/4IYHeazq8nzm8uLF+35EfrJ1qWWckASAAMaQ7AtB3tibl/Ac0anHTGSY/I09W2huNykhOEfdyUHsfzbNKEC3S+S86q2JwWYkg31ZglmK0JTQ1b5z2rv7WvM5d8ujKwSi7aQ0A/gREeWAPnd6xD4z2j1edRBTVIyN72W1UYO67MBVzxXBAobXp4ofYYRsltYEseHm5GSWGQf1hm6wFOB3emCK58yNKO/uCUkVKlJkyN88zvnnHU5dAEWdbVXdwJb2cUbggyqs/rIBwBuecOJkEeb3J0vawOZefs+/LMnvKSA/GxDNiLIIcbScQJcweXl/E1xxHibFp3k1xpSuCaz+3CFcXsy/qKSWB0sF51riBg4XXOhrvHPs73/nl8xs9Gvg1WZH6M3I9PlYDYeDdYM/wHBV6+9hpAJtsT2NesE18NjACpl9rWEOBjAyeh3NC9lMC/2ZsQyhdzNIG+nioHlUh/TqN8ZIgqqvBxiXb9KtL6+A6GYoSX+qz4SxoPonZ8XVSoKxmIZms1738YYt0sMqFUU/OpSoKvr2dcde2sTJ3Ovvqw6d0BQ+adNmWVf/35+zwywmshCBI4teW5t9KxhNgqIK2tIWsVj7sICLHbWQPRdNdrCMwdsgozJVS2r9oYrBBFRDsBWkX7RtMOKegZOZ9rfiMIMp7Qs3Fdkf9/lmEBs7WRgUY6tq5/I06gNtXIF7VDOeyBHOVU2Vae+sw/YXDQBeBiLm4/WJUBbF8BQXGdr8xMV3SebAfIvvqm8DbT9CG9IwjXRPOdpUly111zYmqQN8+sgqbgRpz/IwzqUkI3XduVRchcDj",
  nonce: "FXL+2P+CZH20I/iEkRRmMB3xged35PZY",
  epk: "y3nvXhl3gl8mubcdeIj74nH7mYp1Q101MsPpV+q2nB0=",
};

it("still opens the envelopes of earlier versions", async () => {
  await vault.unlock("self");
  // Fixed key material gives the same two identities on each run, which the constants need in
  // order to open.
  const alice = importIdentity("self", new Uint8Array(32).fill(1), null, 1);
  const bob = importIdentity("self", new Uint8Array(32).fill(2), null, 1);
  // The ratchet fields are only carried and compared here. Neither call decrypts the ratchet
  // message, so no session is needed.
  const inner = {
    v: 2,
    from: "MKG-954N-PA71",
    ratchet: { ratchetKeyB64: "AQ==", n: 1, pn: 0, ciphertextB64: "Ag==", nonceB64: "Aw==" },
  };
  // The box doesn't name its sender outside, so the caller supplies Alice's key; the sealed form
  // asks a resolver for it.
  expect(openEnvelope(BOX, alice.publicKey, bob.secretKey)).toEqual(inner);
  const keyOfAlice = () => alice.signingPublicKey;
  expect(openEnvelopeV2(SEALED, bob.secretKey, keyOfAlice, 1_700_000_000_000)).toEqual(inner);
});
