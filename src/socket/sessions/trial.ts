import { type InnerMessage, parseRatchetHeader } from "@/crypto/envelope";
import { cloneState, isTooFarAhead, type RatchetSession, ratchetDecrypt } from "@/crypto/ratchet";
import type { RatchetHeader } from "@/crypto/ratchetCodec";
import { VaultKeyUnavailableError } from "@/crypto/vault";
import { equalBytes, fromB64, fromUtf8 } from "@/utils/encoding";

export interface OpenedText {
  text: string;
  /** As it is after the message. */
  session: RatchetSession;
  /** How many messages were passed over to read this one; -1 when it was one of those itself. */
  missing: number;
  /**
   * More has been read of the chain before than there was when this one was written: the peer's storage was put
   * back since, or in between.
   */
  isOfOtherCopy: boolean;
}

const NONCE_BYTES = 24;

/** One message, tried in one session after another. */
export class Trial {
  /** In a session that was tried, too many would have to be passed over. */
  isTooFarAhead = false;
  /** It opens in such a session. Else that may only seem so: its number is one of another session. */
  isOfTriedSession = false;
  /** In a session that was tried, its number is used up: read already, or given up. */
  isSpent = false;
  private readonly header: RatchetHeader;
  private readonly ciphertext: Uint8Array;
  private readonly nonce: Uint8Array;

  /** Fails for a message whose parts aren't what they have to be. */
  constructor(
    { ratchet }: InnerMessage,
    private readonly maxMissing: number,
  ) {
    this.header = parseRatchetHeader(ratchet);
    this.ciphertext = fromB64(ratchet.ciphertextB64);
    this.nonce = fromB64(ratchet.nonceB64);
    if (this.nonce.length !== NONCE_BYTES) throw new Error("not a nonce"); // it is noted as a name
  }

  isSpentIn({ info: { dhr, Nr } }: RatchetSession): boolean {
    const { ratchetKey, n } = this.header;
    return dhr !== undefined && equalBytes(dhr, ratchetKey) && n < Nr;
  }

  /** Null when the message can't be read in the session, which stays as it is. */
  in(stored: RatchetSession): OpenedText | null {
    const session = cloneState(stored);
    const { header, ciphertext, nonce } = this;
    try {
      const plaintext = ratchetDecrypt(session, header, ciphertext, nonce);
      if (!plaintext) {
        this.isSpent ||= this.isSpentIn(stored);
        return null;
      }
      const text = fromUtf8(plaintext);
      plaintext.fill(0);
      const missing = changeOfMissing(stored, session, header);
      if (missing <= this.maxMissing) {
        delete session.x3dhInit; // the peer has answered it
        return { text, session, missing, isOfOtherCopy: isOfOtherCopy(stored, session, header) };
      }
      this.isTooFarAhead = true;
      this.isOfTriedSession = true;
    } catch (error) {
      if (error instanceof VaultKeyUnavailableError) throw error;
      if (isTooFarAhead(error)) this.isTooFarAhead = true;
    }
    return null;
  }
}

const isSameChain = ({ info: before }: RatchetSession, { info: after }: RatchetSession): boolean =>
  before.dhr !== undefined && after.dhr !== undefined && equalBytes(before.dhr, after.dhr);

const isOfOtherCopy = (
  before: RatchetSession,
  after: RatchetSession,
  { pn }: RatchetHeader,
): boolean => before.info.hasCKr && pn < before.info.Nr && !isSameChain(before, after);

function changeOfMissing(
  stored: RatchetSession,
  session: RatchetSession,
  { pn }: RatchetHeader,
): number {
  const { info: before } = stored;
  const { info: after } = session;
  if (isSameChain(stored, session)) return after.Nr - before.Nr - 1;
  const leftInFormerChain = before.hasCKr ? Math.max(0, pn - before.Nr) : 0;
  return leftInFormerChain + after.Nr - 1;
}
