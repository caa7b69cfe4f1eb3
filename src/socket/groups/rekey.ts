/*
 * Gives the remaining members of a group a new sender key of the user's, and takes in the keys
 * that other members give out. Going out, the key is saved, sealed for the members found as
 * contacts, and sent in slices through the relay or, to contacts on a foreign one, as single
 * messages. Coming in, a box is tried with the members' public keys until one fits.
 */
import {
  generateSenderKey,
  openSenderKeyDistribution,
  sealSenderKeyForRecipients,
} from "@/crypto/channelKey";
import { saveSenderKey } from "@/crypto/channelKeyStore";
import type { Identity } from "@/crypto/identity";
import { getGroup } from "@/db/local";
import { runForProfile } from "@/db/profileWork";
import { isForeign } from "@/net/homeRelay";
import { findPeer } from "@/store/contacts";
import type { Contact } from "@/types/contact";
import { fromB64 } from "@/utils/encoding";
import { isRecord, isText } from "@/utils/json";
import { getSocket, isConnected, requestRelay } from "../relaySocket";
import { sendMessage } from "../send";

/** After somebody was removed the others get new sender keys. */

/** More than a relay takes at once. */
const SLICE = 512;

export const rekeyGroupAfterRemoval = (
  identity: Identity,
  groupId: string,
  remainingMembers: readonly string[],
): Promise<void> =>
  runForProfile(identity.secretKey.slot, async (checkProfile) => {
    // Before the new key is made and saved: offline, the old one stays in use.
    if (!isConnected()) throw new Error("rekey_offline");
    const { orvelId, secretKey } = identity;
    const key = generateSenderKey();
    await saveSenderKey(groupId, orvelId, key);
    checkProfile();
    const others = remainingMembers.filter((id) => id !== orvelId);
    const found = await Promise.all(others.map(findPeer));
    // Members who aren't found drop out here and get no box. The map also leads from a sealed box
    // back to its contact.
    const contacts = new Map(
      found.flatMap((contact): [string, Contact][] =>
        contact ? [[contact.orvelId, contact]] : [],
      ),
    );
    if (contacts.size === 0) return;
    const sealed = await sealSenderKeyForRecipients(key, groupId, orvelId, secretKey, [
      ...contacts.values(),
    ]);
    checkProfile();
    const local = [];
    for (const { orvelId: to, ciphertextB64, nonceB64, iteration } of sealed) {
      const contact = contacts.get(to);
      if (!contact || !isForeign(contact)) {
        local.push({ orvelId: to, ciphertextB64, nonceB64, iteration });
        continue;
      }
      // Sent one after the other as a message of its own type, which leaves no bubble in the chat
      // here.
      await sendMessage({
        identity,
        recipientOrvelId: to,
        recipientPublicKey: fromB64(contact.publicKeyB64),
        plaintext: JSON.stringify({ groupId, ciphertextB64, nonceB64, iteration }),
        type: "sender_key_dist",
        expiresAt: null,
        skipLocalAppend: true,
      });
    }
    // 1200 boxes go as 512, 512 and 176. A refused slice throws, and those after it aren't sent.
    for (let at = 0; at < local.length; at += SLICE) {
      const distributions = local.slice(at, at + SLICE);
      const answer = await requestRelay("group:rekey", { groupId, distributions });
      checkProfile();
      if (!answer?.ok) throw new Error(answer?.error || "rekey_failed");
    }
  });

/** A key that the relay brings. It doesn't say whose: the member whose box it is. */
export async function takeRekeyDistribution(identity: Identity, payload: unknown): Promise<void> {
  if (!isRecord(payload)) return;
  const { groupId, ciphertextB64, nonceB64, distId } = payload;
  if (!isText(groupId) || !isText(ciphertextB64) || !isText(nonceB64)) return;
  await runForProfile(identity.secretKey.slot, async (checkProfile) => {
    // A group that isn't here has no members to try, so its box is left unacknowledged.
    for (const memberId of (await getGroup(groupId))?.members ?? []) {
      const contact = memberId === identity.orvelId ? null : await findPeer(memberId);
      if (!contact?.publicKeyB64) continue;
      const box = { ciphertextB64, nonceB64 };
      const opened = openSenderKeyDistribution(box, identity.secretKey, contact.publicKeyB64);
      // Opening the box isn't enough: the sender named inside must be the member whose key opened
      // it, or the key would be saved under the wrong person.
      if (opened?.senderOrvelId !== memberId) continue;
      await saveSenderKey(groupId, memberId, opened.senderKey);
      checkProfile();
      // Acknowledged after the key is saved, so a failed save leaves the box unacknowledged.
      getSocket()?.emit("group:rekey_drain_ack", { distId });
      return;
    }
  });
}
