import sodium from "libsodium-wrappers-sumo";
import {
  F_CKR,
  F_CKS,
  F_DHR,
  F_PQCT,
  F_PQR,
  F_PQS,
  H_PQ,
  HEADER_AT,
  MAX_SKIPPED,
  MLKEM_CT,
  MLKEM_PUB,
  RATCHET_STATE_VERSION,
  type RatchetKeyPair,
  readU32,
  STATE_AT,
  writeU32,
} from "@/crypto/ratchetCodec";
import { concatBytes, equalBytes } from "@/utils/encoding";
import { randomBytes } from "./random";
import {
  decapsulate,
  diffieHellman,
  encapsulate,
  messageKeyOf,
  moveSecret,
  newDhPair,
  newPqPair,
  nextChainKey,
  nextRootKey,
} from "./ratchetKeys";
import { RatchetRefusal } from "./ratchetRefusal";
import {
  addSkipped,
  counter,
  dropSkipped,
  field,
  findSkipped,
  has,
  mark,
  setCounter,
  skippedKey,
} from "./ratchetState";
import {
  ORVEL_EFAIL,
  ORVEL_ERATCHET_DOWNGRADE,
  ORVEL_ERATCHET_NO_CHAIN,
  ORVEL_ERATCHET_PQ,
  ORVEL_ERATCHET_TOO_MANY_SKIPPED,
  ORVEL_EVERIFY,
} from "./types";

/**
 * The Double Ratchet, with an ML-KEM secret beside each Diffie-Hellman one, on the plain state.
 * Steps change the state in place, a new one being all zero; after a refusal it is half changed and
 * must be thrown away.
 */

const KEY_LEN = 32;
const NONCE_LEN = 24;
const COUNTER_MAX = 0xffffffff;
/**
 * Bounds the work that one header can ask for before anything shows who wrote it; callers wait for
 * the missing messages long before.
 */
const MAX_PASSED_OVER = 2000;

function start(state: Uint8Array, rootKey: Uint8Array): void {
  state[STATE_AT.version] = RATCHET_STATE_VERSION;
  field(state, "RK").set(rootKey);
}

export function startAlice(
  state: Uint8Array,
  rootKey: Uint8Array,
  peerKey: Uint8Array,
  peerPqKey: Uint8Array | null,
): void {
  start(state, rootKey);
  field(state, "DHr").set(peerKey);
  mark(state, F_DHR);
  if (peerPqKey) {
    field(state, "PQr").set(peerPqKey);
    mark(state, F_PQS | F_PQR);
  }
  startSendingChain(state);
}

export function startBob(
  state: Uint8Array,
  rootKey: Uint8Array,
  spk: RatchetKeyPair,
  pqSpk: RatchetKeyPair | null,
): void {
  start(state, rootKey);
  field(state, "DHsPublic").set(spk.publicKey);
  field(state, "DHsSecret").set(spk.secretKey);
  if (pqSpk) {
    field(state, "PQsPublic").set(pqSpk.publicKey);
    field(state, "PQsSecret").set(pqSpk.secretKey);
    mark(state, F_PQS);
  }
}

/** New own keys, answered against the peer's current ones. */
function startSendingChain(state: Uint8Array): void {
  const dh = newDhPair();
  field(state, "DHsPublic").set(dh.publicKey);
  field(state, "DHsSecret").set(dh.secretKey);
  dh.secretKey.fill(0);

  let pqSecret: Uint8Array | undefined;
  if (has(state, F_PQS)) {
    const pq = newPqPair();
    field(state, "PQsPublic").set(pq.publicKey);
    field(state, "PQsSecret").set(pq.secretKey);
    pq.secretKey.fill(0);
    const { ciphertext, sharedSecret } = encapsulate(field(state, "PQr"));
    field(state, "pqSendCt").set(ciphertext);
    mark(state, F_PQCT);
    pqSecret = sharedSecret;
  }

  const dhSecret = diffieHellman(field(state, "DHsSecret"), field(state, "DHr"));
  const { rootKey, chainKey } = nextRootKey(field(state, "RK"), dhSecret, pqSecret);
  moveSecret(field(state, "RK"), rootKey);
  moveSecret(field(state, "CKs"), chainKey);
  mark(state, F_CKS);
  setCounter(state, "Ns", 0);
}

/** Writes the header and gives nonce and ciphertext. */
export function encrypt(state: Uint8Array, header: Uint8Array, plaintext: Uint8Array): Uint8Array {
  if (!has(state, F_CKS)) throw new RatchetRefusal(ORVEL_ERATCHET_NO_CHAIN);
  const n = counter(state, "Ns");
  if (n === COUNTER_MAX) throw new RatchetRefusal(ORVEL_EFAIL);

  header.fill(0);
  writeU32(header, HEADER_AT.n, n);
  writeU32(header, HEADER_AT.pn, counter(state, "PN"));
  header.set(field(state, "DHsPublic"), HEADER_AT.ratchetKey);
  if (has(state, F_PQS | F_PQCT)) {
    header[HEADER_AT.flags] = H_PQ;
    header.set(field(state, "PQsPublic"), HEADER_AT.pqPub);
    header.set(field(state, "pqSendCt"), HEADER_AT.pqCt);
  }

  const chainKey = field(state, "CKs");
  const messageKey = messageKeyOf(chainKey);
  // Random, as a caller that dropped an advanced state uses the same message key again.
  const nonce = randomBytes(NONCE_LEN);
  const ciphertext = sodium.crypto_aead_xchacha20poly1305_ietf_encrypt(
    plaintext,
    header,
    null,
    nonce,
    messageKey,
  );
  messageKey.fill(0);
  moveSecret(chainKey, nextChainKey(chainKey));
  setCounter(state, "Ns", n + 1);
  return concatBytes(nonce, ciphertext);
}

export function decrypt(state: Uint8Array, header: Uint8Array, box: Uint8Array): Uint8Array {
  const ratchetKey = header.subarray(HEADER_AT.ratchetKey, HEADER_AT.ratchetKey + KEY_LEN);
  const n = readU32(header, HEADER_AT.n);

  const skipped = findSkipped(state, ratchetKey, n);
  if (skipped >= 0) {
    const plaintext = open(skippedKey(state, skipped), header, box);
    dropSkipped(state, skipped);
    return plaintext;
  }

  const known = has(state, F_DHR) && equalBytes(field(state, "DHr"), ratchetKey);
  if (!known) startReceivingChain(state, header, ratchetKey);
  else if (!has(state, F_CKR)) throw new RatchetRefusal(ORVEL_ERATCHET_NO_CHAIN);
  else if (n < counter(state, "Nr")) throw new RatchetRefusal(ORVEL_EVERIFY); // read or given up

  passOver(state, n);
  const chainKey = field(state, "CKr");
  const messageKey = messageKeyOf(chainKey);
  const plaintext = open(messageKey, header, box);
  moveSecret(chainKey, nextChainKey(chainKey));
  setCounter(state, "Nr", n + 1);
  if (!known) startSendingChain(state);
  return plaintext;
}

/** Finishes the peer's previous chain and takes up the one that the header opens. */
function startReceivingChain(state: Uint8Array, header: Uint8Array, ratchetKey: Uint8Array): void {
  const pq = has(state, F_PQS) ? pqMaterialOf(header) : null;
  if (has(state, F_CKR)) passOver(state, readU32(header, HEADER_AT.pn));
  const dhSecret = diffieHellman(field(state, "DHsSecret"), ratchetKey);
  const pqSecret = pq ? decapsulate(pq.ciphertext, field(state, "PQsSecret")) : undefined;

  const { rootKey, chainKey } = nextRootKey(field(state, "RK"), dhSecret, pqSecret);
  moveSecret(field(state, "RK"), rootKey);
  moveSecret(field(state, "CKr"), chainKey);
  field(state, "DHr").set(ratchetKey);
  mark(state, F_DHR | F_CKR);
  if (pq) {
    field(state, "PQr").set(pq.publicKey);
    mark(state, F_PQR);
  }
  setCounter(state, "Nr", 0);
  setCounter(state, "PN", counter(state, "Ns"));
}

/** What a step on a hybrid session needs; a header that lacks it may have been stripped. */
function pqMaterialOf(header: Uint8Array): { publicKey: Uint8Array; ciphertext: Uint8Array } {
  if (((header[HEADER_AT.flags] ?? 0) & H_PQ) === 0) {
    throw new RatchetRefusal(ORVEL_ERATCHET_DOWNGRADE);
  }
  const publicKey = header.subarray(HEADER_AT.pqPub, HEADER_AT.pqPub + MLKEM_PUB);
  const ciphertext = header.subarray(HEADER_AT.pqCt, HEADER_AT.pqCt + MLKEM_CT);
  if (sodium.is_zero(publicKey) || sodium.is_zero(ciphertext)) {
    throw new RatchetRefusal(ORVEL_ERATCHET_PQ);
  }
  return { publicKey, ciphertext };
}

/** Walks the receiving chain up to a message, keeping the keys that the state can hold. */
function passOver(state: Uint8Array, until: number): void {
  const from = counter(state, "Nr");
  if (until <= from) return;
  if (until - from > MAX_PASSED_OVER) throw new RatchetRefusal(ORVEL_ERATCHET_TOO_MANY_SKIPPED);

  const chainKey = field(state, "CKr");
  for (let n = from; n < until; n++) {
    if (until - n <= MAX_SKIPPED) {
      const messageKey = messageKeyOf(chainKey);
      addSkipped(state, field(state, "DHr"), n, messageKey);
      messageKey.fill(0);
    }
    moveSecret(chainKey, nextChainKey(chainKey));
  }
  setCounter(state, "Nr", until);
}

/** Wipes the key, also after a forgery: the real message may be on its way. */
function open(messageKey: Uint8Array, header: Uint8Array, box: Uint8Array): Uint8Array {
  try {
    return sodium.crypto_aead_xchacha20poly1305_ietf_decrypt(
      null,
      box.subarray(NONCE_LEN),
      header,
      box.subarray(0, NONCE_LEN),
      messageKey,
    );
  } catch {
    throw new RatchetRefusal(ORVEL_EVERIFY);
  } finally {
    messageKey.fill(0);
  }
}
