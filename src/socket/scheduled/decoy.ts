import type { Identity } from "@/crypto/identity";
import { decryptBody, ProfileChangedError } from "@/db/local";
import { findContact } from "@/store/contacts";
import { useIdentity } from "@/store/identity";
import { decryptPostOptions, useScheduledMessages } from "@/store/scheduledMessages";
import { rememberShownData } from "@/store/shownData";
import type { ScheduledMessage } from "@/types/queue";
import { fromB64 } from "@/utils/encoding";
import { toDataUri } from "../profile/avatarData";
import { sendMessage } from "../send";
import { partsOfPost, publish } from "./groupPost";
import { nextWeeklyTime } from "./settle";

/** In duress mode: the texts appear in their chats, and nobody outside learns of them. */
export async function pretendToSend(due: readonly ScheduledMessage[]): Promise<void> {
  const isStillShown = rememberShownData();
  const { identity } = useIdentity.getState();
  const { show } = useScheduledMessages.getState();
  for (const row of due) {
    const { id, recipientOrvelId, postMeta: plaintext = "" } = row;
    if (row.groupId) {
      if (!identity || !isStillShown()) return;
      const change = await pretendToPost(row, identity, isStillShown);
      if (isStillShown()) show(id, change);
      continue;
    }
    const contact = await findContact(recipientOrvelId);
    if (!identity || !contact || !isStillShown()) return;
    const recipientPublicKey = fromB64(contact.publicKeyB64);
    await sendMessage({ identity, recipientOrvelId, recipientPublicKey, plaintext, messageId: id });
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
  await publish(row, identity, partsOfPost(text, options, media), () => {
    if (!isStillShown()) throw new ProfileChangedError();
  });
  if (!options.repeatWeekly) return { status: "sent" };
  return { sendAt: nextWeeklyTime(row.sendAt, Date.now()) };
}
