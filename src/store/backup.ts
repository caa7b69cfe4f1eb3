/*
 * Writes everything that belongs to the identity into an encrypted file in the cache, and spells
 * out the identity's secret as words. The payload is gathered first, then encrypted with the
 * passphrase, then written under a name that the later cleanup knows.
 */
import { BACKUP_FILE_EXTENSION, encryptBackup, envelopeBytes } from "@/crypto/backup";
import { vault } from "@/crypto/vault";
import { WORDLIST_256 } from "@/wordlist256";
import { BACKUP_PREFIX, type ExportedFile, writeExported } from "./backup/exportedFiles";
import { buildPayload } from "./backup/payload";
import { useIdentity } from "./identity";

export { noteBackup, readLastBackup } from "./backup/lastBackup";
export {
  IdentityInUseError,
  type MayBeUnknown,
  type MayReplace,
  restoreBackup,
  restorePhrase,
} from "./backup/restore";

/** Carries an identity, and what belongs to it, to another phone. */

export async function writeBackup(passphrase: string): Promise<ExportedFile> {
  // Chats that couldn't be read don't stop the backup; their names go back to the caller with the
  // file.
  const { payload, unread } = await buildPayload();
  const envelope = await encryptBackup(payload, passphrase);
  // removeLeftExports finds leftover files by this prefix.
  const name = `${BACKUP_PREFIX}${Date.now()}.${BACKUP_FILE_EXTENSION}`;
  const uri = await writeExported(name, await envelopeBytes(envelope));
  return { uri, name, unread };
}

/** One word for each byte of the identity's secret; empty without an identity. */
export function recoveryPhrase(): string {
  const { identity } = useIdentity.getState();
  if (!identity) return "";
  const secret = vault.exportSecret(identity.secretKey);
  const words = Array.from(secret, (byte) => WORDLIST_256[byte]);
  // Only after the words are made: zeroed earlier, each byte would give the list's first word.
  secret.fill(0);
  return words.join(" ");
}
