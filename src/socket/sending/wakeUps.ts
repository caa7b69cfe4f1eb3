import type { Identity } from "@/crypto/identity";
import { randomUuid } from "@/crypto/uuid";
import { endWakeUp, loadWakeUps, perProfile, saveWakeUp, tryForProfile } from "@/db/local";
import { runForProfile } from "@/db/profileWork";
import { later, pause } from "@/platform/time/pause";
import { findPeer, zeroTrustBlocks } from "@/store/contacts";
import { useIdentity } from "@/store/identity";
import { DAY_MS } from "@/utils/durations";
import { isMailboxAuthed, onMailboxLogin } from "../mailboxSocket";
import type { MessagePayload } from "./payload";
import { hasMailbox } from "./routes";
import { encryptAndDeliver } from "./transmit";

/**
 * Texts that went by the recipient's name wake nobody whose app is closed. Something that says nothing
 * follows them to the mailbox, at another moment: the relay must not see whose mailbox that is.
 */

const WITHIN_MS = 30_000;
/** Whose app was closed for longer can't be woken any more. */
const MAX_AGE_MS = 7 * DAY_MS;

/** Peers. */
const planned = perProfile(() => new Set<string>());

/** Never fails. Without a mailbox of our own, the next login to it does this. `only`: for one peer. */
export const planWakeUps = (identity: Identity, only?: string): Promise<void> =>
  runForProfile(identity.secretKey.slot, async () => {
    if (!isMailboxAuthed()) return;
    const own = planned();
    for (const [peerId, sentAt] of await loadWakeUps(only)) {
      if (own.has(peerId)) continue;
      own.add(peerId);
      // After a failure the text waits as long again as it has so far.
      const waitedMs = Math.min(Date.now() - sentAt, MAX_AGE_MS);
      const tryAgain = () => later(waitedMs, () => void planWakeUps(identity, peerId));
      void pause(Math.random() * WITHIN_MS)
        .finally(() => own.delete(peerId))
        .then(() => wake(peerId, identity))
        .catch(tryAgain);
    }
  }).catch(() => {});

onMailboxLogin(() => {
  const { identity } = useIdentity.getState();
  if (identity) void planWakeUps(identity);
});

/** For a text that no job of the outbox has sent. */
export async function settleWakeUp(
  peerId: string,
  identity: Identity,
  isNeeded: boolean,
): Promise<void> {
  await tryForProfile(saveWakeUp(peerId, isNeeded));
  if (isNeeded) void planWakeUps(identity, peerId);
}

const wake = (peerId: string, identity: Identity): Promise<void> =>
  runForProfile(identity.secretKey.slot, async (checkProfile) => {
    const sentAt = (await loadWakeUps(peerId)).get(peerId);
    if (sentAt === undefined) return; // a later text has done it
    const contact = await findPeer(peerId);
    const isWanted = contact && !contact.blocked && !zeroTrustBlocks(peerId);
    const isPossible = isWanted && (await hasMailbox(peerId));
    checkProfile();
    if (!isPossible || Date.now() - sentAt > MAX_AGE_MS) return endWakeUp(peerId, sentAt);
    if (!isMailboxAuthed()) return;
    const { displayName, avatarColor } = useIdentity.getState();
    const payload: MessagePayload = {
      type: "typing",
      text: JSON.stringify({ isTyping: false }),
      senderName: displayName,
      senderColor: avatarColor,
    };
    const message = {
      id: randomUuid(),
      recipientOrvelId: peerId,
      recipientPublicKeyB64: contact.publicKeyB64,
      payload: JSON.stringify(payload),
    };
    await encryptAndDeliver(message, identity);
    await endWakeUp(peerId, sentAt);
  });
