/*
 * Checks the wrappers in `./primitives` from three sides: results against published test vectors,
 * refusals of bad input with their exact messages, and the handling of answers from the native
 * module that ordinary calls wouldn't produce. For the last, single `OrvelSodium` functions are
 * replaced by spies, which are restored after each test. Where a wrapper draws its own randomness
 * and a vector needs it fixed, libsodium's deterministic variant takes its place.
 */
import { shake128 } from "@noble/hashes/sha3.js";
import sodium from "libsodium-wrappers-sumo";
import { afterEach, describe, expect, it, vi } from "vitest";
import { OrvelSodium } from "@/platform/sodium";
import { ORVEL_EBADLEN } from "@/platform/sodium/types";
import { fromHex, toB64, toHex, utf8 } from "@/utils/encoding";
import {
  aeadChacha20Poly1305IetfEncrypt,
  argon2id,
  hkdfSHA256,
  hkdfSha256,
  hmacSha256,
  isCanonicalScalar,
  ml_kem768,
  nacl,
  pbkdf2Sha256,
  powSha256,
  secretB64Equals,
  sha256,
  verifyDetached,
} from "./primitives";

/**
 * Counts up from `first`: `range(0xf0, 10)` is f0 to f9. Values beyond 255 would wrap round.
 */
const range = (first: number, length: number) => Uint8Array.from({ length }, (_, i) => first + i);
const bytes = (length: number, value = 0) => new Uint8Array(length).fill(value);

afterEach(() => vi.restoreAllMocks());

describe("published vectors", () => {
  it("X25519 (RFC 7748, 5.2)", () => {
    const scalar = fromHex("a546e36bf0527c9d3b16154b82465edd62144c0ac1fc5a18506a2244ba449ac4");
    const point = fromHex("e6db6867583030db3594c1a424b15f7c726624ec26b3353b10a903a6d0ab1c4c");
    expect(toHex(nacl.scalarMult(scalar, point))).toBe(
      "c3da55379de9c6908e94ea4df28d084f32eccf03491c71f754b4075577a28552",
    );
    // Only the first byte is set, so both are the number 9 in little-endian order, the base point
    // of the curve.
    let [k, u]: [Uint8Array, Uint8Array] = [bytes(32).fill(9, 0, 1), bytes(32).fill(9, 0, 1)];
    // The right side is evaluated before either variable is assigned, so `u` gets the `k` of the
    // round before, as the iteration requires.
    for (let i = 0; i < 1000; i++) [k, u] = [nacl.scalarMult(k, u), k];
    expect(toHex(k)).toBe("684cf59ba83309552800ef566f2f4d3c1c3887c49360e3875f2eb94d99532c51");
  });

  it.each([
    [
      "9d61b19deffd5a60ba844af492ec2cc44449c5697b326919703bac031cae7f60",
      "d75a980182b10ab7d54bfed3c964073a0ee172f3daa62325af021a68f707511a",
      "",
      "e5564300c360ac729086e2cc806e828a84877f1eb8e5d974d873e065224901555fb8821590a33bacc61e39701cf9b46bd25bf5f0595bbe24655141438e7a100b",
    ],
    [
      "4ccd089b28ff96da9db6c346ec114e0f5b8a319f35aba624da8cf6ed4fb8a6fb",
      "3d4017c3e843895a92b70aa74d1b7ebc9c982ccf2ec4968cc0cd55f12af4660c",
      "72",
      "92a009a9f0d4cab8720e820b5f642540a2b27b5416503f8fb3762223ebdb69da085ac1e43e15996e458f3613d0f11d8c387b2eaeb4302aeeb00d291612bb0c00",
    ],
  ])("Ed25519 (RFC 8032, 7.1) %#", (seed, publicKey, message, signature) => {
    const pair = nacl.sign.keyPair.fromSeed(fromHex(seed));
    expect(toHex(pair.publicKey)).toBe(publicKey);
    // Ed25519 signatures involve no randomness, so the bytes can be compared directly.
    expect(toHex(nacl.sign.detached(fromHex(message), pair.secretKey))).toBe(signature);
    expect(verifyDetached(fromHex(message), fromHex(signature), pair.publicKey)).toBe(true);
  });

  it("HMAC-SHA256 (RFC 4231) and HKDF-SHA256 (RFC 5869)", () => {
    expect(toHex(hmacSha256(utf8("Jefe"), utf8("what do ya want for nothing?")))).toBe(
      "5bdcc146bf60754e6a042426089575c75a003f089d2739839dec58b964ec3843",
    );
    // 42 bytes take two blocks of 32, the second of them cut short, so joining and truncating are
    // covered too.
    expect(toHex(hkdfSha256(bytes(22, 11), range(0, 13), range(0xf0, 10), 42))).toBe(
      "3cb25f25faacd57a90434f64d0362f2a2d2d0a90cf1a5a4c5db02d56ecc4c5bf34007208d5b887185865",
    );
    // Without salt and info the result has to be that of empty ones.
    expect(toHex(hkdfSha256(bytes(22, 11), undefined, undefined, 42))).toBe(
      "8da4e775a563c18f715f802a063c5a31b8a11f5c5ee1879ec3454e5f3c738d2d9d201395faa4b61a96c8",
    );
  });

  it("ChaCha20-Poly1305 (RFC 8439, 2.8.2)", () => {
    const message = utf8(
      "Ladies and Gentlemen of the class of '99: If I could offer you only one tip for the future, sunscreen would be it.",
    );
    const nonce = fromHex("070000004041424344454647");
    const additional = fromHex("50515253c0c1c2c3c4c5c6c7");
    const box = aeadChacha20Poly1305IetfEncrypt(range(0x80, 32), nonce, message, additional);
    // 114 bytes of ciphertext, as long as the message, followed by the 16-byte tag: 130 in all.
    expect(toHex(box)).toBe(
      "d31a8d34648e60db7b86afbc53ef7ec2a4aded51296e08fea9e2b5a736ee62d6" +
        "3dbea45e8ca9671282fafb69da92728b1a71de0a9e060b2905d6a5b67ecd3b36" +
        "92ddbd7f2d778b8c9803aee328091b58fab324e4fad675945585808b4831d7bc" +
        "3ff4def08e4b7a9de576d26586cec64b61161ae10b594f09e26a7e902ecbd0600691",
    );
  });

  // Hashing the results of all rounds into one digest stands in for 100 separate vectors. Both
  // streams start from empty input, so every run sees the same bytes.
  it("ML-KEM-768 (FIPS 203): the accumulated hash of 100 rounds", () => {
    const draws = shake128.create({ dkLen: 32 });
    const results = shake128.create({ dkLen: 32 });
    // The order and size of the draws belong to the vector: 64 bytes for the key pair, 32 for the
    // encapsulation, 1088 for a random ciphertext. Another order changes everything after it.
    for (let i = 0; i < 100; i++) {
      const { publicKey, secretKey } = ml_kem768.keygen(draws.xof(64));
      // `ml_kem768.encapsulate` draws its own randomness, so libsodium's deterministic form is
      // used here and only the decapsulation is the wrapper's.
      const sent = sodium.crypto_kem_mlkem768_enc_deterministic(publicKey, draws.xof(32));
      expect(ml_kem768.decapsulate(sent.ciphertext, secretKey)).toEqual(sent.sharedSecret);
      results.update(publicKey).update(sent.ciphertext).update(sent.sharedSecret);
      // Random bytes are practically never a valid ciphertext. ML-KEM doesn't report that but
      // gives a pseudorandom secret derived from the private key, and that value counts in the
      // digest as well.
      results.update(ml_kem768.decapsulate(draws.xof(1088), secretKey));
    }
    expect(toHex(results.digest())).toBe(
      "1114b1b6699ed191734fa339376afa7e285c9e6acf6ff0177d346696ce564415",
    );
  });

  it("Argon2id and PBKDF2, off the app's thread", async () => {
    const key = await argon2id(utf8("password"), utf8("somesalt"), {
      t: 2,
      m: 256,
      p: 1,
      dkLen: 32,
    });
    expect(toHex(key)).toBe("9dfeb910e80bad0311fee20f9c0e2b12c17987b4cac90c2ef54d5b3021c68bfe");
    // One iteration and 32 bytes: exactly one block of PBKDF2 with SHA-256.
    expect(toHex(await pbkdf2Sha256(utf8("passwd"), utf8("salt"), 1, 32))).toBe(
      "55ac046e56e3089fec1691c22544b605f94185216dde0465e68b9d57c20dacbc",
    );
  });
});

it("what is drawn for a text's keys is drawn in one go", () => {
  const { publicKey } = ml_kem768.keygen();
  // Set up after `keygen`, so that its draw isn't counted.
  const draws = vi.spyOn(crypto, "getRandomValues");
  nacl.box.keyPair();
  ml_kem768.encapsulate(publicKey);
  // One call of 32 bytes for the box key pair and one for the encapsulation. Several smaller draws
  // would show up as more entries.
  expect(draws.mock.calls.map(([out]) => out?.byteLength)).toEqual([32, 32]);
});

describe("boxes", () => {
  const nonce = range(0, 24);

  it("secretbox keeps its bytes", () => {
    const box = nacl.secretbox(utf8("attack at dawn"), nonce, range(7, 32));
    // 30 bytes: a 16-byte tag, then the 14 of the text. Boxes that are already stored or under way
    // can be opened only while this layout stays as it is.
    expect(toHex(box)).toBe("31277b4d6d5112fa8cb51a8ae6601513700e8bfd0f209e30043ee9bc2b72");
    expect(nacl.secretbox.open(box, nonce, range(7, 32))).toEqual(utf8("attack at dawn"));
  });

  it("open gives nothing for a box that is altered, too short or another's", () => {
    const [alice, bob, eve] = [nacl.box.keyPair(), nacl.box.keyPair(), nacl.box.keyPair()];
    const box = nacl.box(utf8("hi"), nonce, bob.publicKey, alice.secretKey);
    const open = (boxed: Uint8Array, secretKey = bob.secretKey) =>
      nacl.box.open(boxed, nonce, alice.publicKey, secretKey);

    expect(open(box)).toEqual(utf8("hi"));
    // The box of "hi" has 18 bytes, so index 17 is the last byte of the ciphertext, behind the
    // tag. A single flipped bit there has to be noticed.
    expect(open(box.map((byte, i) => (i === 17 ? byte ^ 1 : byte)))).toBeNull();
    // 15 bytes can't even hold the tag. The answer is null, as for a forged box, and not an
    // exception.
    expect(open(box.subarray(0, 15))).toBeNull();
    expect(open(box, eve.secretKey)).toBeNull();
    expect(nacl.secretbox.open(bytes(15), nonce, bytes(32))).toBeNull();
    // An empty text makes a box of the tag alone. It opens to an empty array, which callers must
    // tell apart from null.
    const empty = nacl.secretbox(bytes(0), nonce, bytes(32));
    expect(nacl.secretbox.open(empty, nonce, bytes(32))).toEqual(bytes(0));
  });
});

describe("refusals", () => {
  const key = range(1, 32);

  // Several rows break more than one rule and so fix the order of the checks. With a nonce of 1
  // byte, a public key of 31 and a secret key of 1, the public key is named; for `scalarMult`, `n`
  // comes before `p`. Others lie one step past a limit: 1183 bytes for a public key of 1184, 1089
  // for a ciphertext of 1088, and 8161 where HKDF-SHA256 ends at 255 · 32 = 8160.
  it.each<[string, () => unknown]>([
    ["box: low-order public key", () => nacl.box(key, bytes(24), bytes(32), key)],
    ["scalarMult: low-order point (all-zero shared secret)", () => nacl.box.before(bytes(32), key)],
    ["scalarMult: low-order point (all-zero shared secret)", () => nacl.scalarMult(key, bytes(32))],
    ["bad public key size", () => nacl.box(key, bytes(1), bytes(31), bytes(1))],
    ["bad secret key size", () => nacl.box.open(key, bytes(1), bytes(32), bytes(33))],
    ["bad nonce size", () => nacl.box(key, bytes(23), key, key)],
    ["bad key size", () => nacl.secretbox(key, bytes(1), bytes(31))],
    ["bad n size", () => nacl.scalarMult(bytes(31), bytes(31))],
    ["bad p size", () => nacl.scalarMult(key, bytes(33))],
    ["bad seed size", () => nacl.sign.keyPair.fromSeed(bytes(64))],
    ["aead: bad nonce size", () => aeadChacha20Poly1305IetfEncrypt(key, bytes(24), key)],
    ["ml_kem768.keygen: seed must be 64 bytes", () => ml_kem768.keygen(bytes(32))],
    ["ml_kem768.encapsulate: bad public key size", () => ml_kem768.encapsulate(bytes(1183))],
    [
      "ml_kem768.decapsulate: bad ciphertext size",
      () => ml_kem768.decapsulate(bytes(1089), bytes(2400)),
    ],
    ["hkdfSha256: length must be 1..8160", () => hkdfSHA256(key, key, "info", 8161)],
    ["hkdfSha256: length must be 1..8160", () => hkdfSHA256(key, key, "info", 0)],
  ])("%s", (message, call) => {
    // An error object is compared by its whole message, while a string would match any part of it.
    expect(call).toThrow(new Error(message));
  });

  // In the first row every option and the salt are out of range, yet `p` is named, so it is
  // checked first. Fractions such as 1.5 are refused with the same message as numbers outside the
  // range.
  it.each<[string, () => Promise<unknown>]>([
    [
      "argon2id: only p = 1 is supported",
      () => argon2id(key, bytes(1), { t: 0, m: 0, p: 2, dkLen: 0 }),
    ],
    ["argon2id: salt must be 8..64 bytes", () => argon2id(key, bytes(7), argon({}))],
    ["argon2id: t must be 1..16", () => argon2id(key, key, argon({ t: 1.5 }))],
    ["argon2id: m must be 8..262144 KiB", () => argon2id(key, key, argon({ m: 262_145 }))],
    ["pbkdf2Sha256: iterations must be 1..10000000", () => pbkdf2Sha256(key, key, 0, 32)],
    ["powSha256: challenge must be 1..512 bytes", () => powSha256(bytes(513), 1)],
    ["powSha256: difficulty must be 0..32", () => powSha256(key, 2.5)],
    ["powSha256: difficulty must be 0..32", () => powSha256(key, 33)],
  ])("%s", async (message, call) => {
    // The refusal has to arrive as a rejected promise. An exception thrown by the call itself
    // would fail the test.
    await expect(call()).rejects.toThrow(new Error(message));
  });

  // The defaults lie within the limits, so only the option that a row overrides can be refused.
  // The rows may use it above its declaration, since their functions run later.
  const argon = (options: { t?: number; m?: number }) => ({
    t: 1,
    m: 8,
    p: 1,
    dkLen: 32,
    ...options,
  });

  it("names the operation and the code of any other failure", () => {
    // A code other than that of a box that doesn't open must not turn into null: the caller would
    // take a fault in the call for a forged message.
    vi.spyOn(OrvelSodium, "boxOpenEasy").mockReturnValue(ORVEL_EBADLEN);
    expect(() => nacl.box.open(bytes(16), bytes(24), key, key)).toThrow(
      new Error("orvel-sodium: box.open failed (-1)"),
    );
  });

  it("wipes a derived list of the wrong length", async () => {
    // Three bytes where 32 were asked for. The test keeps the list itself, so it can see that the
    // wrapper overwrites it in place before it fails.
    const list = [1, 2, 3];
    vi.spyOn(OrvelSodium, "argon2id").mockResolvedValue(list);
    await expect(argon2id(key, key, argon({}))).rejects.toThrow("orvel-sodium: argon2id failed");
    expect(list).toEqual([0, 0, 0]);
  });
});

describe("signatures", () => {
  // The order of the Ed25519 base point. A scalar is canonical only when it is below this.
  const ORDER = 2n ** 252n + 27742317777372353535851937790883648493n;
  // Pads to 64 hex digits, which is 32 bytes, then reverses them, since scalars are stored with
  // the lowest byte first.
  const toScalar = (value: bigint) => fromHex(value.toString(16).padStart(64, "0")).reverse();
  // Keeps the first half of the signature and replaces the scalar in the second.
  const withScalar = (signature: Uint8Array, scalar: bigint) =>
    Uint8Array.from([...signature.subarray(0, 32), ...toScalar(scalar)]);

  it("one whose scalar was raised by the group order is refused", () => {
    const { publicKey, secretKey } = nacl.sign.keyPair();
    const message = utf8("once");
    const signature = nacl.sign.detached(message, secretKey);
    // `slice` copies. With `subarray`, `reverse` would turn round the bytes of the signature
    // itself.
    const scalar = BigInt(`0x${toHex(signature.slice(32).reverse())}`);
    // Putting the same scalar back has to give the same signature; otherwise the refusal below
    // could come from a faulty helper.
    expect(withScalar(signature, scalar)).toEqual(signature);
    expect(verifyDetached(message, signature, publicKey)).toBe(true);
    // Adding the order changes nothing in the equation that is verified, so without a check of the
    // range anyone could make a second valid signature for the same message.
    expect(verifyDetached(message, withScalar(signature, scalar + ORDER), publicKey)).toBe(false);
    expect(verifyDetached(utf8("twice"), signature, publicKey)).toBe(false);
    expect(verifyDetached(message, signature.subarray(1), publicKey)).toBe(false);
    // A signature of the wrong length is just false, but a public key of the wrong length is an
    // error of the caller and throws.
    expect(() => verifyDetached(message, signature, bytes(31))).toThrow("bad public key size");
  });

  // The values next to the order test the comparison at its border. The last differs in the top
  // byte, 0x11 against 0x10; 2^252 - 1 is below the order although its lower bytes are all 255.
  it.each([
    [ORDER - 1n, true],
    [ORDER, false],
    [ORDER + 1n, false],
    [2n ** 252n - 1n, true],
    [0x11n << 248n, false],
  ])("scalar %s: %s", (scalar, canonical) => {
    // The first half is filled with 255 throughout, which shows that only the scalar is judged.
    expect(isCanonicalScalar(withScalar(bytes(64, 255), scalar))).toBe(canonical);
  });
});

describe("comparisons", () => {
  const secret = toB64(range(1, 32));

  // Meant for a secret read back after it was written: what is missing, cut short or not base64
  // gives false and doesn't throw. The prefix counts too, so a sealed value never equals the same
  // bytes without it.
  it.each([
    [secret, secret, true],
    [`vault1:${secret}`, `vault1:${secret}`, true],
    [`vault1:${secret}`, secret, false],
    [null, secret, false],
    [toB64(range(2, 32)), secret, false],
    [toB64(range(1, 31)), secret, false],
    ["not base64", secret, false],
    ["", "", false],
  ])("secretB64Equals %#", (readBack, written, equal) => {
    expect(secretB64Equals(readBack, written)).toBe(equal);
  });

  // Two empty arrays count as different, so two values that are both missing can't pass for a
  // match.
  it("empty arrays and arrays of different lengths are not equal", () => {
    expect(nacl.verify(bytes(0), bytes(0))).toBe(false);
    expect(nacl.verify(bytes(2), bytes(3))).toBe(false);
    expect(nacl.verify(bytes(3), bytes(3))).toBe(true);
  });
});

describe("proof of work", () => {
  it.each([0, 9, 18])("%d bits", async (bits) => {
    const nonce = await powSha256(utf8("challenge"), bits);
    // The hash covers the challenge and, right behind it, the nonce as text.
    const hash = sha256(utf8(`challenge${nonce}`));
    // Counts the leading zero bits of the first four bytes, read with the highest first. That
    // covers 32 bits, the greatest difficulty allowed. 9 and 18 end in the middle of a byte, where
    // a comparison of whole bytes would go wrong.
    expect(Math.clz32(new DataView(hash.buffer).getUint32(0))).toBeGreaterThanOrEqual(bits);
  });

  it("an answer in another form is a failure", async () => {
    // The native call itself succeeds here, so the failure has to come from the wrapper's own
    // check of the answer.
    vi.spyOn(OrvelSodium, "powSha256").mockResolvedValue("0000ABCD");
    await expect(powSha256(utf8("x"), 1)).rejects.toThrow("orvel-sodium: powSha256 failed");
  });
});
