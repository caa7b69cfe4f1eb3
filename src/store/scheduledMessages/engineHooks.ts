import type { Identity } from "@/crypto/identity";
import { hook } from "@/runtime/hook";

/** What the scheduled messages ask of the engine, which is built on top of them. */

export interface NewScheduledText {
  identity: Identity;
  recipientOrvelId: string;
  recipientPublicKeyB64: string;
  plaintext: string;
  /** Epoch ms. */
  sendAt: number;
}

/** Gives the envelope of that id, as JSON. Fails with a reason that is shown. */
export const encryptForLater = hook<(text: NewScheduledText, id: string) => Promise<string>>(
  async () => {
    throw new Error("offline");
  },
);

/** Ends when all that is due has been tried. */
export const sendDue = hook<() => Promise<void>>(async () => {});
