/*
 * Restores backups into a database that already holds something, and checks what wins: the rows
 * that were there, those of the backup, or neither. Each test calls `saveRestored` with `NOTHING`
 * plus the few rows it is about, then reads the outcome through the ordinary loaders. A null
 * identity restores into the profile as it is; a given one takes the place of whoever was there.
 */
import { expect, test } from "vitest";
import { createIdentity } from "@/crypto/identity";
import { vault } from "@/crypto/vault";
import {
  endRestore,
  forSentMessages,
  getContact,
  loadGaps,
  loadTakenBack,
  loadUnfinishedRestore,
  loadUnheard,
  noteItemsLeft,
  previousText,
  saveContact,
  saveMessage,
  saveReceipt,
  saveRestored,
} from "@/db/local";
import { DAY_MS } from "@/utils/durations";

const NOTHING = {
  ...{ contacts: [], groups: [], messages: [], timers: {}, unheard: {} },
  ...{ pastTexts: [], takenBack: [] },
};

test("a restore that ends late leaves the one that has begun since", async () => {
  await saveRestored(null, NOTHING, "first");
  await noteItemsLeft(null);
  const first = await loadUnfinishedRestore();
  await saveRestored(null, NOTHING, "second");
  // Both restores wrote no contacts, so their lists are equal. What saves the second one's row is
  // that its items aren't null yet: `endRestore` deletes only where they are.
  await endRestore(first?.contacts ?? []);
  expect(await loadUnfinishedRestore()).toEqual({ contacts: [], items: "second" });
  // Now the items are done as well, so the same call with the same empty list removes the row.
  await noteItemsLeft(null);
  await endRestore([]);
  expect(await loadUnfinishedRestore()).toBeNull();
});

test("what a lost phone had got since its backup is asked for, and nothing before that", async () => {
  const backupAt = Date.now() - 3 * DAY_MS;
  await saveRestored(null, NOTHING, "", backupAt);
  // Sent two days after the backup and one day ago. The gap must still begin at the backup, since
  // anything from then on may have been lost.
  const named = { chatId: "ana", names: ["first"], sentAt: backupAt + 2 * DAY_MS };
  await saveReceipt({ senderId: "ana", envelopeId: "second", missingTexts: [named] });
  expect(await loadGaps("ana", true)).toMatchObject({ since: backupAt });
});

test("a contact who has moved, and written before the backup came back, still lives at the new relay", async () => {
  const ben = { orvelId: "ben", publicKeyB64: "", name: "Ben", verified: false, addedAt: 1 };
  const relayOnion = `${"a".repeat(56)}.onion`;
  // Stored as a request, with the relay he wrote from. The backup below knows no relay, so the one
  // expected at the end can only come from this row.
  await saveContact({ ...ben, pending: true, relayOnion });
  await saveRestored(null, { ...NOTHING, contacts: [{ ...ben, nickname: "Benny" }] }, "");
  expect(await getContact("ben")).toMatchObject({ name: "Benny", pending: false, relayOnion });
});

test("who takes another one's place brings what is still to be told, and tells nothing of the other's", async () => {
  await vault.unlock("self");
  // Each call creates a new identity, so the second restore replaces a different person. The
  // secret keys are taken out first and don't reach `saveRestored`.
  const restore = async (name: string) => {
    const { secretKey, signingSecretKey, ...rest } = createIdentity("self");
    const identity = { ...rest, secretKeyStored: "", signingSecretKeyStored: "" };
    const takenBack = [{ messageId: name, peerId: name, deletedAt: Date.now() }];
    await saveRestored(identity, { ...NOTHING, unheard: { [name]: 1 }, takenBack }, "");
  };
  await restore("first");
  await restore("second");
  // Neither name is among the restored contacts, which is why the second one's `unheard` entry is
  // written at all. The first one's must have gone with their identity.
  expect(await loadUnheard()).toEqual({ second: 1 });
  expect(await loadTakenBack()).toMatchObject([{ messageId: "second" }]);
});

test("what somebody wrote isn't sent once more by who takes their place, but by themselves when they are back", async () => {
  await vault.unlock("self");
  // Both identities are kept, because the test has to bring back the very same one later.
  const [her, him] = [createIdentity("self"), createIdentity("self")];
  const restore = (identity: typeof her) => saveRestored(identity, NOTHING, "");
  // Collects the two ways in which an old text could show up again: handed out for sending once
  // more, and named as the one before the next message.
  const repeated = async () => {
    const ids: string[] = [];
    await forSentMessages("carl", "carl", { written: 0, left: 0 }, async (messages) => {
      ids.push(...messages.map(({ id }) => id));
    });
    return [ids, await previousText({ chatId: "carl", id: "next" })];
  };
  await restore(her);
  const text = { chatId: "carl", direction: "out", body: "", type: "direct_msg" } as const;
  // Saved while her identity is in place, which makes it her text and not his.
  await saveMessage({ ...text, id: "hers", createdAt: Date.now(), deliveryStatus: "delivered" });
  await restore(him);
  expect(await repeated()).toEqual([[], undefined]);
  await restore(her);
  // This restore brings no messages, so the text can only be the one that stayed in the database
  // while he was there.
  expect(await repeated()).toEqual([["hers"], "hers"]);
});
