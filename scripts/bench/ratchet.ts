/*
 * Measures encryption and decryption of short texts between two ratchet states that share a root
 * key. Alice's messages are kept and then given to Bob in the order they were sent.
 */
import { ml_kem768, nacl } from "@/crypto/primitives";
import { initRatchet, ratchetDecrypt, ratchetEncrypt } from "@/crypto/ratchet";
import { vault } from "@/crypto/vault";
import { utf8 } from "@/utils/encoding";
import { type BenchResult, microsOf } from "./measure";

const SLOT = "bench";
const ROUNDS = 400;

export async function benchRatchet(): Promise<BenchResult[]> {
  // Comes before the ratchets, which are set up for this slot.
  await vault.unlock(SLOT);
  const rootKey = nacl.randomBytes(32);
  const spk = nacl.box.keyPair();
  const pqSpk = ml_kem768.keygen();
  // Alice gets just the public halves of the signed keys; Bob holds both key pairs.
  const alice = initRatchet(SLOT, rootKey, spk.publicKey, true, null, null, pqSpk.publicKey);
  const bob = initRatchet(SLOT, rootKey, spk.publicKey, false, spk, pqSpk, null);
  const text = utf8("A text of the usual length, as people write them all day.");

  const sent: ReturnType<typeof ratchetEncrypt>[] = [];
  const encrypt = microsOf(() => sent.push(ratchetEncrypt(alice, text)), ROUNDS);
  let next = 0;
  // Both measurements use the same number of rounds, so each call finds a message that hasn't been
  // read yet. Running out throws instead of timing nothing.
  const decrypt = microsOf(() => {
    const message = sent[next++];
    if (!message) throw new Error("no message left");
    ratchetDecrypt(bob, message.header, message.ciphertext, message.nonce);
  }, ROUNDS);
  return [
    { name: "encrypt one text on a running chain", micros: encrypt, limitX25519: 5 },
    { name: "decrypt one text on a running chain", micros: decrypt, limitX25519: 5 },
  ];
}
