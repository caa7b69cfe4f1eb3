import type { Identity } from "@/crypto/identity";
import {
  askForGaps,
  findMissingTexts,
  loadGaps,
  loadSendersOfGaps,
  loadWaitingAnswer,
  type NamedText,
} from "@/db/local";
import { runForProfile } from "@/db/profileWork";
import { namedTimers } from "@/platform/time/namedTimers";
import { findPeer, isAccepted } from "@/store/contacts";
import { useIdentity } from "@/store/identity";
import type { FormerPlace } from "@/types/message";
import { groupMessageId } from "../groups/payload";
import { isMailboxAuthed, onMailboxLogin } from "../mailboxSocket";
import { armOutboxScheduler } from "../outbox/flush";
import { answerTo } from "../outbox/jobs";
import { profileAskingFor } from "../profile/ownProfile";
import { withSessionLock } from "../sessions/lock";
import { nextTurnToAsk, noteAsked } from "./askForRepeat";
import { localIdOf } from "./bubbles";
import { type ReceivedEnvelope, relayTimeOf, repeatRequestId } from "./readInSession";

/**
 * What a relay has taken and then lost is still on its writer's phone, and the writer's next text names it.
 * Once nothing more comes from there, we ask for it.
 */

const SILENCE_MS = 10_000;
/** For the request and what it brings. */
const ANSWER_MS = 60_000;

interface Naming {
  after: string | null;
  formerPlace: FormerPlace | null;
}

/** The text that a text in that chat names as the one before it, by the ids that its envelope may have had. */
export function namedBy(
  { after, formerPlace }: Naming,
  { envelope, contact, identity }: ReceivedEnvelope,
  chatId: string,
): NamedText | null {
  if (after === null) return null;
  const isDirect = chatId === contact.orvelId;
  // Polls have the same id on all phones.
  const names = isDirect ? [after] : [groupMessageId(after, identity.orvelId), after];
  const writtenAt = formerPlace?.writtenAt ?? Number.POSITIVE_INFINITY;
  return { chatId, names, sentAt: Math.min(writtenAt, relayTimeOf(envelope)) };
}

/** Those that aren't here, for the receipt. They are asked for later. */
export async function missingOf(
  named: readonly (NamedText | null)[],
  { contact, identity }: Pick<ReceivedEnvelope, "contact" | "identity">,
): Promise<NamedText[]> {
  const { orvelId: senderId } = contact;
  const texts = named.flatMap((text) => {
    if (!text) return [];
    const localIds = text.names.map((id) => localIdOf(senderId, id));
    return [{ ...text, names: [...text.names, ...localIds] }];
  });
  const missing = texts.length > 0 ? await findMissingTexts(senderId, texts) : [];
  if (missing.length > 0) askSoon(senderId, identity);
  return missing;
}

/** By profile and sender. */
const timers = namedTimers<string>();

const timerName = (senderId: string, { secretKey }: Identity): string =>
  `${secretKey.slot} ${senderId}`;

const askAfter = (delayMs: number, senderId: string, identity: Identity): void =>
  timers.setLimit(timerName(senderId, identity), delayMs, () => {
    void ask(senderId, identity).catch(() => {}); // the next login tries again
  });

/** Somebody who has lost what we wrote may have lost our requests, too (`repeatSince`). */
export const askSoon = (senderId: string, identity: Identity): void =>
  askAfter(SILENCE_MS, senderId, identity);

/** To be called after each message of the sender: what is missing may be on its way. */
export function putOffAsking(senderId: string, identity: Identity): void {
  if (timers.isSet(timerName(senderId, identity))) askSoon(senderId, identity);
}

/** While it waits, there is no other one. */
const gapsRequestId = (peerId: string): string => `gaps ${peerId}`;

const isRequestWaiting = async (peerId: string): Promise<boolean> =>
  (await loadWaitingAnswer(gapsRequestId(peerId))) !== null ||
  (await loadWaitingAnswer(repeatRequestId(peerId))) !== null;

const ask = (senderId: string, identity: Identity): Promise<void> =>
  runForProfile(identity.secretKey.slot, () =>
    withSessionLock(senderId, async () => {
      const contact = await findPeer(senderId);
      if (!contact || contact.blocked || !isMailboxAuthed()) return;
      const isContact = isAccepted(contact);
      const gaps = await loadGaps(senderId, isContact);
      if (!gaps) return;
      const now = Date.now();
      const turnAt = nextTurnToAsk(senderId, gaps.askedAt);
      if (turnAt > now) return askAfter(turnAt - now, senderId, identity);
      if (!(await isRequestWaiting(senderId))) {
        const { [senderId]: missedHere, ...missedIn } = gaps.sinceIn;
        if (missedHere !== undefined) missedIn[identity.orvelId] = missedHere;
        const payload = profileAskingFor({ missedSince: gaps.since, missedIn }, true);
        await askForGaps(senderId, isContact, {
          ...answerTo(contact, payload),
          jobId: gapsRequestId(senderId),
          kind: "group", // also to those who are no contacts
        });
        void armOutboxScheduler(identity);
      }
      noteAsked(senderId, now);
      askAfter(ANSWER_MS, senderId, identity);
    }),
  );

/** What was to be asked for when the app ended, or the connection. */
onMailboxLogin(() => {
  const { identity } = useIdentity.getState();
  if (!identity) return;
  void runForProfile(identity.secretKey.slot, async () => {
    for (const senderId of await loadSendersOfGaps()) askSoon(senderId, identity);
  }).catch(() => {});
});
