import type { Identity } from "@/crypto/identity";
import { runForProfile } from "@/db/profileWork";
import { findContact, isAccepted, useContacts, zeroTrustBlocks } from "@/store/contacts";
import { useMessages } from "@/store/messages";
import { isDuress, rememberShownData } from "@/store/shownData";
import { fromB64 } from "@/utils/encoding";
import { isLost, storeAndSend } from "./outbox";
import { type OutgoingMessage, type PreparedMessage, prepareMessage, sendMessage } from "./send";

interface TextToMany {
  identity: Identity;
  /** Orvel IDs. */
  members: readonly string[];
  text: string;
  /** Called once for each of them. */
  onSettled: (isSent: boolean) => void;
}

/**
 * The same text to each, in a chat of its own. What waits in the outbox counts as sent. Nothing is
 * sent to those who aren't contacts any more, also when they have asked to write again, nor to those who
 * are blocked, or whose changed key isn't trusted.
 */
export async function sendToMany(toMany: TextToMany): Promise<void> {
  const { identity, members, onSettled } = toMany;
  let waiting = members.length;
  const settle = (isSent: boolean) => {
    waiting--;
    onSettled(isSent);
  };
  const isStillShown = rememberShownData();
  const messages = await Promise.all(members.map((member) => messageTo(member, toMany)));
  const send = isDuress() ? pretendToSend : storeAllAndSend;
  // It fails when another profile is in use.
  if (isStillShown()) await send(messages, identity, settle).catch(() => {});
  while (waiting > 0) settle(false);
}

async function messageTo(
  member: string,
  { identity, text }: TextToMany,
): Promise<OutgoingMessage | null> {
  const known = useContacts.getState().contacts.find(({ orvelId }) => orvelId === member);
  const contact = known ?? (await findContact(member).catch(() => null));
  if (!contact || !isAccepted(contact) || zeroTrustBlocks(member)) return null;
  const recipientPublicKey = fromB64(contact.publicKeyB64);
  return { identity, recipientOrvelId: member, recipientPublicKey, plaintext: text };
}

type Send = (
  messages: readonly (OutgoingMessage | null)[],
  identity: Identity,
  settle: (isSent: boolean) => void,
) => Promise<void>;

const pretendToSend: Send = async (messages, _, settle) => {
  for (const message of messages) {
    if (message) await sendMessage(message);
    settle(message !== null);
  }
};

/** If the phone dies, everybody gets the text or nobody: none leaves before all are stored. */
const storeAllAndSend: Send = (messages, identity, settle) =>
  runForProfile(identity.secretKey.slot, async (checkProfile) => {
    const all = await Promise.all(messages.map((message) => message && prepareMessage(message)));
    checkProfile();
    const prepared = all.filter((one) => one !== null);
    const storing = useMessages.getState().appendTogether(prepared);
    const isStored = storing.then(
      () => true,
      () => false,
    );
    const send = async ({ message, job, hints }: PreparedMessage) => {
      try {
        await storeAndSend(job, identity, hints, () => storing);
        return true;
      } catch {
        return !(await isLost(message.id, await isStored));
      }
    };
    await Promise.all(all.map(async (one) => settle(one !== null && (await send(one)))));
  });
