/*
 * Measures how long it takes to write, open and restore a backup of a large history. It first
 * fills the database with an identity, contacts and messages, outside the measured steps. The
 * steps then build on one another: the file that was written is read back, opened, and restored
 * into emptied tables.
 */
import { type BackupEnvelope, decryptBackup } from "@/crypto/backup";
import { deriveOrvelId } from "@/crypto/orvelId";
import { nacl } from "@/crypto/primitives";
import { inTransaction } from "@/db/connection/transaction";
import { addMissingContacts, addMissingMessages, withDb } from "@/db/local";
import { files } from "@/platform/files";
import { restoreBackup, writeBackup } from "@/store/backup";
import { useContacts } from "@/store/contacts";
import { useIdentity } from "@/store/identity";
import type { Message } from "@/types/message";
import { fromUtf8, toB64 } from "@/utils/encoding";
import { bundleForThread } from "../../test/bundle";
import { type BenchResult, microsOnce } from "./measure";

const CONTACTS = 40;
const MESSAGES = 100_000;
const PASSPHRASE = "a horse in the rain";

const makeContact = (_: unknown, i: number) => {
  const { publicKey } = nacl.box.keyPair();
  const orvelId = deriveOrvelId(publicKey);
  return { orvelId, publicKeyB64: toB64(publicKey), name: `${i}`, verified: false, addedAt: i };
};

/** In the browser, a backup may take 15 s and a restore 60 s. */
export async function benchBackup(): Promise<BenchResult[]> {
  const heavy = await bundleForThread("src/platform/heavy/worker.node.ts");
  process.env.HEAVY_BUNDLE = heavy.file;
  await useIdentity.getState().generate();
  const contacts = Array.from({ length: CONTACTS }, makeContact);
  await withDb((db) => addMissingContacts(db, contacts));
  await useContacts.getState().hydrate();
  // Spreads the texts evenly: message 41 goes to contact 1, and each chat gets 2,500.
  const messages = Array.from(
    { length: MESSAGES },
    (_, i): Message => ({
      id: `backed up ${i}`,
      chatId: contacts[i % CONTACTS]?.orvelId ?? "",
      direction: "in",
      body: `Message ${i}: the train was late again, so let's meet at half past seven instead.`,
      createdAt: i,
    }),
  );
  // One transaction for the lot, as a commit for each message would make the preparation far
  // slower.
  await withDb((db) => inTransaction(db, () => addMissingMessages(db, messages)));

  // The measuring gives back a time, so the file's place is carried out through this variable.
  let uri = "";
  const writing = await microsOnce(async () => {
    uri = (await writeBackup(PASSPHRASE)).uri;
  });
  const envelope: BackupEnvelope = JSON.parse(fromUtf8(await files.readBytes(uri)));
  // Timed by itself, to show how much of a restore is decryption: restoreBackup gets the sealed
  // envelope again, not this result.
  const opening = await microsOnce(() => decryptBackup(envelope, PASSPHRASE));
  // Without this, the restore would meet rows that are already there and measure another case.
  await withDb((db) => db.execute("DELETE FROM messages; DELETE FROM contacts"));
  const restoring = await microsOnce(() => restoreBackup(envelope, PASSPHRASE, async () => false));
  heavy.remove();
  return [
    { name: "backup of 100,000 texts", micros: writing },
    { name: "opening it", micros: opening },
    { name: "restoring it", micros: restoring },
  ];
}
