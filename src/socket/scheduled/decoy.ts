/*
 * Plays out due rows locally while the decoy is shown. Texts to contacts are appended to their
 * chats as sent, and group posts go through the same parts and publishing step as real ones. The
 * status changes are only shown in the store, and the pass stops once other data is on screen.
 */
import type { Identity } from "@/crypto/identity";
import { decryptBody, ProfileChangedError } from "@/db/local";
import { toDataUri } from "@/platform/files/avatarData";
import { findContact } from "@/store/contacts";
import { useIdentity } from "@/store/identity";
import { asSent, useMessages } from "@/store/messages";
import { decryptPostOptions, useScheduledMessages } from "@/store/scheduledMessages";
import { bubbleOfText } from "@/store/scheduledMessages/texts";
import { rememberShownData } from "@/store/shownData";
import type { ScheduledMessage } from "@/types/queue";
import { partsOfPost, publish } from "./groupPost";
import { nextWeeklyTime, timeFor } from "./settle";

/** In duress mode: the texts appear in their chats, and nobody outside learns of them. */
export async function pretendToSend(due: readonly ScheduledMessage[]): Promise<void> {
  // Taken before the first await, so that each later check compares with the data this pass began
  // with.
  const isStillShown = rememberShownData();
  const { identity } = useIdentity.getState();
  const { show } = useScheduledMessages.getState();
  for (const row of due) {
    // For a text to a contact, postMeta is used directly as the plaintext. For a group's post it
    // holds options that are still to be decrypted.
    const { id, recipientOrvelId, postMeta: plaintext = "" } = row;
    if (row.groupId) {
      // Ends the whole pass, since the remaining rows belong to the same data.
      if (!identity || !isStillShown()) return;
      const change = await pretendToPost(row, identity, isStillShown);
      if (isStillShown()) show(id, change);
      continue;
    }
    const contact = await findContact(recipientOrvelId);
    if (!contact || !isStillShown()) return;
    const bubble = bubbleOfText(row, plaintext);
    // It has left at its time, though the app was closed then.
    await useMessages.getState().append(asSent({ ...bubble, createdAt: row.sendAt }));
    if (isStillShown()) show(id, { status: "sent" });
  }
}

async function pretendToPost(
  row: ScheduledMessage,
  identity: Identity,
  isStillShown: () => boolean,
): Promise<Partial<ScheduledMessage>> {
  const text = await decryptBody(row.encryptedPayload);
  const options = await decryptPostOptions(row.postMeta);
  const media = {
    image: await toDataUri(options.imagePath),
    file: options.filePath ?? null,
  };
  // The callback can only stop the publishing by throwing, and the error then also ends the loop
  // in pretendToSend.
  await publish(row, identity, partsOfPost(text, options, media), () => {
    if (!isStillShown()) throw new ProfileChangedError();
  });
  if (!options.repeatWeekly) return { status: "sent" };
  // Only the time moves, so the row keeps its status. A post for Monday at 9:00 that is handled on
  // a Wednesday weeks later goes to the following Monday at 9:00.
  return { sendAt: nextWeeklyTime(row.sendAt, timeFor(row)) };
}
