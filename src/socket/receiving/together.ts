import type { Identity } from "@/crypto/identity";
import { type RatchetSession, reviveRatchetState } from "@/crypto/ratchet";
import { guardProfile, loadPeerStateForAll, missedName, type NamedText } from "@/db/local";
import { takeTurns } from "@/platform/time/takeTurns";
import { isGroupId } from "@/store/groups/ids";
import { useMessages } from "@/store/messages";
import type { Contact } from "@/types/contact";
import type { ArrivingMessage } from "@/types/message";
import { inTurn } from "@/utils/inTurn";
import { type Lock, locks } from "@/utils/locks";
import { isPollOfOther } from "../groups/pollIds";
import { followUpInGroup, type GroupArrival, openGroup } from "../groups/texts";
import { sessionText } from "../sessions";
import { bubbleOf, followUp } from "./bubbles";
import { showProfile } from "./dispatch";
import { type Arrival, addArrival, afterEarlier, othersGoOnAt } from "./inHand";
import { keepSender } from "./introduction";
import { isMessageId, parseReceivedPayload, type ReceivedPayload } from "./payload";
import { heardAfter, namesOf, ownTimeOf, type ReceivedEnvelope, readNext } from "./readInSession";
import { missingOf, namedBy } from "./textGaps";

/**
 * Texts of one sender that wait together: after a day without the app they come by the hundred. What
 * storing them costs, with the session after each, is then paid once for many.
 */

const MAX_TOGETHER = 100;
/** Some carry whole pictures, and all of them are in memory several times until they are stored. */
const ENOUGH_CHARS = 1_000_000;

/** `lock`: the one under which the sender's messages are read. */
export function joinWaiting(lock: Lock, received: ReceivedEnvelope) {
  const { arrival, all, letOthersPass, leave } = addArrival(lock, received);
  return {
    /** Under the lock. True when this message is handled, be it with one before it. */
    async readTogether(): Promise<boolean> {
      if (!arrival.isHandled && !arrival.isAlone) await readFirstOf(all);
      return arrival.isHandled;
    },
    letOthersPass,
    leave,
  };
}

async function readFirstOf(all: Iterable<Arrival>): Promise<void> {
  const arrivals: Arrival[] = [];
  for (const arrival of all) {
    if (arrivals.length === MAX_TOGETHER) break; // behind them may be thousands
    if (!arrival.isHandled && !arrival.isAlone) arrivals.push(arrival);
  }
  if (arrivals.length < 2) return;
  const checkProfile = guardProfile();
  try {
    const count = await storeTexts(
      arrivals.map(({ received }) => received),
      checkProfile,
    );
    for (const arrival of arrivals.slice(0, count)) {
      arrival.isHandled = true;
      arrival.settle();
    }
  } catch {
    checkProfile();
    for (const arrival of arrivals) arrival.isAlone = true;
  }
}

/**
 * Gives how many of them are handled now. It ends before the first that isn't simply the next text in
 * the current session, and in the same chat.
 */
async function storeTexts(
  all: readonly ReceivedEnvelope[],
  checkProfile: () => void,
): Promise<number> {
  const [first] = all;
  if (!first) return 0;
  const { contact, identity } = first;
  const senderId = contact.orvelId;
  const names = all.flatMap((one) => [...namesOf(one), missedName(one.envelope.id)]);
  const { handled, current } = await loadPeerStateForAll(senderId, names);
  if (!current || current.readAt === null) return 0; // what the session's first message brings is more
  const session = reviveRatchetState(current.text, identity.secretKey.slot);
  const { readAt, heardAt } = current;
  const run: Run = { all, identity, handled, session, readAt, heardAt, checkProfile };
  const group = groupOfNext(run);
  if (!group) return storeInChat(run, directChat(senderId));
  const lock = locks.sessionWith(senderId);
  await afterEarlier(lock, group.ownTime);
  checkProfile();
  return inTurn(locks.group(group.id), async () => {
    checkProfile();
    const othersAt = othersGoOnAt(lock);
    const end = all.findIndex(({ envelope }) => ownTimeOf(envelope) > othersAt);
    const next = end < 0 ? all : all.slice(0, end);
    return storeInChat({ ...run, all: next }, await groupChat(group.id, senderId, identity));
  });
}

/** What one sender has sent, and its session as it is before that. */
interface Run {
  all: readonly ReceivedEnvelope[];
  identity: Identity;
  /** Names of envelopes. */
  handled: Set<string>;
  session: RatchetSession;
  readAt: number;
  heardAt: number;
  checkProfile: () => void;
}

const isHandled = ({ handled }: Run, received: ReceivedEnvelope): boolean =>
  namesOf(received).some((name) => handled.has(name));

/** Where the first one goes, and when it was sent; null for what isn't for a group. */
function groupOfNext(run: Run): { id: string; ownTime: number } | null {
  const next = run.all.find((received) => !isHandled(run, received));
  const read = next && readNext(next.inner, run.session);
  const payload = read && parseReceivedPayload(read.text);
  const id = payload?.type === "group_msg" ? payload.fields.groupId : null;
  return next && isGroupId(id) ? { id, ownTime: ownTimeOf(next.envelope) } : null;
}

async function storeInChat<T extends Text>(run: Run, chat: Chat<T>): Promise<number> {
  const { all, identity, handled, checkProfile } = run;
  let { session, readAt, heardAt } = run;
  let count = 0;
  let chars = 0;
  let contact: Contact | null = null;
  const texts: T[] = [];
  const names: string[] = [];
  const letOthersGoOn = takeTurns();
  for (const received of all) {
    if (chars >= ENOUGH_CHARS) break;
    const { envelope, inner } = received;
    if (!isHandled(run, received)) {
      if (handled.has(missedName(envelope.id))) break; // it may belong above newer ones
      const read = readNext(inner, session);
      const taken = read && (await textOf(read.text, received, chat));
      if (!taken) break;
      heardAt = heardAfter(read.session, session, { readAt, heardAt });
      session = read.session;
      readAt = Math.max(readAt, ownTimeOf(envelope));
      contact = taken.contact;
      texts.push(taken.text);
      handled.add(envelope.id); // an unanswered one is sent again, in a new envelope
      names.push(...namesOf(received));
      chars += taken.text.text.length;
      await letOthersGoOn();
      checkProfile();
    }
    count += 1;
  }
  if (!contact) return count;
  const { orvelId: senderId } = contact;
  const messages = texts.map(({ message }) => message);
  // What a text names has mostly come with it.
  const others = texts.flatMap(({ named }) =>
    named?.names.some((id) => handled.has(id)) ? [] : [named],
  );
  await useMessages.getState().appendReceivedTogether(chat.id, messages, {
    senderId,
    envelopeIds: names,
    missingTexts: await missingOf(others, { contact, identity }),
    session: { text: sessionText(session), from: "current", becomesCurrent: true, readAt, heardAt },
  });
  chat.followUp(contact, texts);
  return count;
}

interface Text {
  /** As it came. */
  text: string;
  /** Under the id of its envelope. */
  message: ArrivingMessage;
  named: NamedText | null;
}

interface Chat<T extends Text> {
  id: string;
  type: "message" | "group_msg";
  /** Null for anything but a text that can be stored as it is. */
  read(payload: ReceivedPayload, received: ReceivedEnvelope): Promise<T | null>;
  /** Once they are stored. */
  followUp(contact: Contact, texts: readonly T[]): void;
}

const directChat = (senderId: string): Chat<Text> => ({
  id: senderId,
  type: "message",
  read: async (payload, received) => {
    if (payload.type !== "message") return null;
    const message = await bubbleOf(payload, received);
    const named = namedBy(payload, received, senderId);
    return message && { text: payload.text, message, named };
  },
  followUp,
});

/** The caller holds the group's lock. */
async function groupChat(
  groupId: string,
  senderId: string,
  identity: Identity,
): Promise<Chat<GroupArrival>> {
  const read = await openGroup(groupId, senderId, identity);
  return {
    id: groupId,
    type: "group_msg",
    read: async (payload, received) =>
      payload.type === "group_msg" ? read(received, payload.fields) : null,
    followUp: (_, texts) => followUpInGroup(senderId, texts),
  };
}

async function textOf<T extends Text>(
  plaintext: string,
  received: ReceivedEnvelope,
  chat: Chat<T>,
): Promise<{ text: T; contact: Contact } | null> {
  const payload = parseReceivedPayload(plaintext);
  const { id } = received.envelope;
  if (payload.type !== chat.type || !isMessageId(id)) return null;
  if (isPollOfOther(id, received.contact.orvelId)) return null;
  const contact = await keepSender(received, {
    writes: payload.type === "message",
    isMember: payload.type === "group_msg",
    isLate: false,
    isSigned: received.envelope.epk !== undefined,
    isTogether: true,
  });
  if (contact.blocked) return null;
  const known = { ...received, contact };
  await showProfile(payload.profile, known, false);
  const text = await chat.read(payload, known);
  return text && { text, contact };
}
